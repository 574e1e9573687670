/** Everything with which HTML can load an address, in whatever spelling. Text and ordinary links load nothing. */
const loading =
  /\b(?:src|srcset|poster|background|data(?:-[\w-]{1,200})?)\s*=|<(?:link|style|base|svg)\b|url\s*\(|\\[\da-f]|&#/i;

/** Names those who learn what the agent has written into the addresses of pictures and the like. */
export function listLoadedSites(html: string): string[] {
  return loading.test(html) ? ['The websites from which its pictures are loaded'] : [];
}
