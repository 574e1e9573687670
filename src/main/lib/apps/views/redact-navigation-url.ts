const maxLength = 2048;
const localHosts = ['127.0.0.1', 'localhost'];
const officeHosts = ['com.nuvikwork.nkoffice', 'com.nuvikwork.nkoffice.debug'];
const redacted = '[redacted]';

/** Returns what may be logged of an address that a page or view opens, or null if the text is no address. */
export function redactNavigationUrl(text: string): string | null {
  if (!URL.canParse(text)) return null;
  const { protocol, origin, hostname, pathname, href } = new URL(text);
  switch (protocol) {
    case 'file:':
      return `file:///${redacted}`;
    case 'data:':
    case 'blob:':
      return `${protocol}${redacted}`;
    case 'http:':
    case 'https:': {
      if (pathname === '/') return `${origin}/`.slice(0, maxLength);
      const isEditor = localHosts.includes(hostname) && /^\/editor\/[^/]+\/?$/.test(pathname);
      return `${origin}/${isEditor ? 'editor/' : ''}${redacted}`.slice(0, maxLength);
    }
    case 'nkapp:': {
      const isOffice = officeHosts.includes(hostname) && pathname === '/editor/index.html';
      return isOffice ? href : `other:${redacted}`;
    }
    default:
      return href === 'about:blank' ? href : `other:${redacted}`;
  }
}
