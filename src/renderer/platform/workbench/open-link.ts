import { commandRegistry, RENDERER_COMMANDS } from './commands.ts';
import { openExternal } from '../design/open-external.ts';

/**
 * Opens a link of a conversation: web sites beside it, and everything else outside. A click with Control or Command
 * opens web sites outside too.
 */
export async function openLink(
  url: string,
  { ctrlKey, metaKey }: Pick<MouseEvent, 'ctrlKey' | 'metaKey'>,
): Promise<void> {
  const command = RENDERER_COMMANDS.SITE_OPEN;
  const opensBeside = !ctrlKey && !metaKey && /^https?:/i.test(url) && commandRegistry.has(command);
  await (opensBeside ? commandRegistry.execute(command, url) : openExternal(url));
}
