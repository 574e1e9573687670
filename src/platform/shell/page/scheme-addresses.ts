export interface SchemeAddresses {
  toPageAddress(address: string): string;
  toLogicalAddress(url: string): string;
}

/**
 * Maps a scheme to hosts that any browser leads to this machine: "notes://a/b.png" is
 * "http://a.<key>.notes.localhost/b.png". The keys keep others who can reach the port out. Pages get this
 * function as text, so it may use nothing from outside.
 */
export function createSchemeAddresses(keys: Record<string, string>, port: string): SchemeAddresses {
  return {
    toPageAddress(address) {
      const [, scheme = '', host = '', rest] = /^([\w-]+):\/\/([^/?#]*)(.*)$/s.exec(address) ?? [];
      if (!Object.hasOwn(keys, scheme)) return address;
      return `http://${host && `${host}.`}${keys[scheme]}.${scheme}.localhost${port}${rest}`;
    },
    toLogicalAddress(url) {
      const [, host = '', key, scheme = '', rest] =
        /^http:\/\/(?:([^/?#]+)\.)?(\w+)\.([\w-]+)\.localhost(?::\d+)?(.*)$/s.exec(url) ?? [];
      if (!Object.hasOwn(keys, scheme) || keys[scheme] !== key) return url;
      return `${scheme}://${host}${rest}`;
    },
  };
}
