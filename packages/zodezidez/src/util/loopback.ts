/** Whether a host name or a bare address means this machine. */
export const isLoopback = (hostname: string) =>
  hostname === "localhost" || hostname === "::1" || /^127(\.\d+){3}$/.test(hostname)
