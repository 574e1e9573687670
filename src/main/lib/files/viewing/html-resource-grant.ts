import type { ConversationFile } from '#shared/files/file-records.ts';
import { getHtmlPreviews } from './html-previews.ts';

const lifetimeMs = 10 * 60_000;

/** Returns an address at which the page and its relative resources load for a while. */
export async function grantHtmlResource(file: ConversationFile): Promise<string> {
  const { address, close } = await getHtmlPreviews().open(file);
  setTimeout(close, lifetimeMs).unref();
  return address;
}
