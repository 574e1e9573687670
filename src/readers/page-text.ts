import { readFile } from 'node:fs/promises';
import { htmlToText } from './html-text.ts';

export async function readPageText(file: string, url: string): Promise<string> {
  return htmlToText(await readFile(file, 'utf8'), url);
}
