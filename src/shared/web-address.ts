const thisMachine = /^(?:(?:[\w-]+\.)*localhost|127(?:\.\d+){3}|\[::1\])(?=[:/]|$)/i;

/** Completes an address that was typed without its scheme. Servers on this machine seldom have a certificate. */
export function completeWebAddress(address: string): string {
  const text = address.trim();
  if (text === '' || /^[a-z][\w+.-]*:\/\//i.test(text)) return text;
  return `${thisMachine.test(text) ? 'http' : 'https'}://${text}`;
}
