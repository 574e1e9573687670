import type { Dispose } from '#shared/async/disposable.ts';
import { commandRegistry, RENDERER_COMMANDS } from './commands.ts';
import { openExternal } from '../design/open-external.ts';

/** Returns whether it has opened the web site. */
type LinkOpener = (url: string) => Promise<boolean>;

const openers = new Set<LinkOpener>();

/** Lets a feature open certain web sites in its own way. */
export function registerLinkOpener(opener: LinkOpener): Dispose {
  openers.add(opener);
  return () => void openers.delete(opener);
}

/**
 * Opens a link of a conversation: web sites beside it, and everything else outside. A click with Control or Command
 * opens web sites outside too.
 */
export async function openLink(
  url: string,
  { ctrlKey, metaKey }: Pick<MouseEvent, 'ctrlKey' | 'metaKey'>,
): Promise<void> {
  const command = RENDERER_COMMANDS.SITE_OPEN;
  const opensBeside = !ctrlKey && !metaKey && /^https?:/i.test(url);
  if (opensBeside) {
    for (const open of openers) if (await open(url)) return;
  }
  const isSite = opensBeside && commandRegistry.has(command);
  await (isSite ? commandRegistry.execute(command, url) : openExternal(url));
}
