// The devices that hold nobody's data: what they give says nothing, and what they take is gone. Others, such as disks and
// terminals, are not among them.
const harmless = /^\/dev\/(?:null|zero|full|u?random|std(?:in|out|err)|fd\/\d+)$/

export const isHarmlessDevice = (path: string) => harmless.test(path)
