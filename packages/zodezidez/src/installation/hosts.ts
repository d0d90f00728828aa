// Where versions and the install script are published. Each address is a setting.

const setting = (name: string) => process.env[name]?.replace(/\/+$/, "") || undefined

export const hosts = () => ({
  /** Without it, an installation made by the script can't upgrade itself. */
  install: setting("ZODEZIDEZ_INSTALL_URL"),
  brew: setting("ZODEZIDEZ_BREW_URL") ?? "https://formulae.brew.sh",
  choco: setting("ZODEZIDEZ_CHOCO_URL") ?? "https://community.chocolatey.org",
  scoop: setting("ZODEZIDEZ_SCOOP_URL") ?? "https://raw.githubusercontent.com",
})
