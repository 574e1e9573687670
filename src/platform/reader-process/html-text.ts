import { hasErrorCode } from '#shared/errors.ts';
import { getReaderPool } from './reader-pool.ts';

/** Returns the readable text of HTML from outside, or a sentence if it cannot be read. */
export async function htmlToText(html: string, pageUrl: string): Promise<string> {
  if (!/[<&]/.test(html)) return html.trim();
  try {
    return await getReaderPool().read('pageText', Buffer.from(html), { url: pageUrl });
  } catch (error) {
    if (!hasErrorCode(error, 'FILE_NOT_READABLE', 'MESSAGE_TOO_LARGE')) throw error;
    return '[This text cannot be read. It may be made to do harm]';
  }
}
