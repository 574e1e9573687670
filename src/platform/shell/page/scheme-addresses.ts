export interface SchemeAddresses {
  toPageAddress(address: string): string;
  toLogicalAddress(url: string): string;
}

/**
 * Maps a scheme to hosts that every browser resolves to this machine: "notes://a/b.png" becomes
 * "http://a--<key>--notes.localhost/b.png". A browser takes everything below one name under "localhost" for one site,
 * whose documents share cookies and a process, so each host gets a name of its own. Only the page that encloses another
 * one stands below that one's name, as "frame.a". The keys keep other local users out.
 * This function is serialised for pages and may reference nothing outside itself.
 */
export function createSchemeAddresses(keys: Record<string, string>, port: string): SchemeAddresses {
  return {
    toPageAddress(address) {
      const [, scheme = '', host = '', rest] = /^([\w-]+):\/\/([^/?#]*)(.*)$/s.exec(address) ?? [];
      if (!Object.hasOwn(keys, scheme)) return address;
      return `http://${host && `${host}--`}${keys[scheme]}--${scheme}.localhost${port}${rest}`;
    },
    toLogicalAddress(url) {
      const [, host = '', key, scheme = '', rest] =
        /^http:\/\/(?=.{0,300}\.localhost)(?:((?:frame\.)?[^./?#]+)--)?([\da-f]+)--([\w-]+)\.localhost(?::\d+)?(.*)$/s.exec(
          url,
        ) ?? [];
      if (!Object.hasOwn(keys, scheme) || keys[scheme] !== key) return url;
      return `${scheme}://${host}${rest}`;
    },
  };
}
