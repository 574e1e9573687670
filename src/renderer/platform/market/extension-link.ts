import { decodePercent } from '#shared/messages/mention-tokens.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';

/** What a pasted link leads to: something that somebody has shared, or a package to download. */
export type ExtensionLink =
  | { kind: 'share'; shareId: string }
  | { kind: 'package'; url: string; name: string };

/** Reads a pasted link. Returns undefined for anything else. */
export function readExtensionLink(text: string): ExtensionLink | undefined {
  const link = text.trim();
  if (!URL.canParse(link)) return undefined;
  const { protocol, pathname, searchParams } = new URL(link);
  const shareId = searchParams.get('shareId');
  if (shareId) return { kind: 'share', shareId };
  if (protocol !== 'https:' && protocol !== 'http:') return undefined;
  const fileName = pathname.split('/').findLast(Boolean) ?? '';
  const name = toFolderName((decodePercent(fileName) ?? fileName).replace(/\.zip$/i, ''));
  return { kind: 'package', url: link, name: name || 'package' };
}
