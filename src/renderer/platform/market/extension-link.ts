/** What a pasted link leads to: something that somebody has shared, or a package to download. */
export type ExtensionLink = { kind: 'share'; shareId: string } | { kind: 'package'; url: string };

/** Reads a pasted link. Returns undefined for anything else. */
export function readExtensionLink(text: string): ExtensionLink | undefined {
  const link = text.trim();
  if (!URL.canParse(link)) return undefined;
  const { protocol, searchParams } = new URL(link);
  const shareId = searchParams.get('shareId');
  if (shareId) return { kind: 'share', shareId };
  const isAddress = protocol === 'https:' || protocol === 'http:';
  return isAddress ? { kind: 'package', url: link } : undefined;
}
