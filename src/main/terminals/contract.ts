// A running shell, in a local pseudo-terminal or on an SSH host.

export interface TerminalExit {
  readonly exitCode: number
  /** Why the terminal has ended when its shell has not ended by itself: the code then says nothing. */
  readonly failure?: string
}

export interface Terminal {
  write(text: string): void
  resize(columns: number, rows: number): void
  /** Holds the output back, and with it the shell, while the page catches up. */
  pause(): void
  resume(): void
  kill(): void
  onData(listener: (text: string) => void): void
  onExit(listener: (exit: TerminalExit) => void): void
}
