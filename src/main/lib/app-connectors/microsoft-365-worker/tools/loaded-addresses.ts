/**
 * Names the sites from which the service would load something when it stores the HTML. They learn what the agent has
 * written into the addresses. Ordinary links load nothing.
 */
export function listLoadedSites(html: string): string[] {
  const other = html.replaceAll(/\bhref\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)/gi, '');
  return Array.from(other.matchAll(/(?:https?:)?\/\/([^\s/"'<>]+)/gi), ([, host = '']) => host);
}
