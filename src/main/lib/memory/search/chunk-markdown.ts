import { sha256Hex } from '#main/lib/system/digest.ts';

/** Consecutive lines of a file, counted from 1. */
export interface MemoryChunk {
  startLine: number;
  endLine: number;
  hash: string;
  text: string;
}

const maxChunkLength = 1200;
/** A heading, or the line between two memory entries. */
const sectionStart = /^(?:#{1,6}\s|\s*§\s*$|<!-- memory-chat:)/;

export function hashText(text: string): string {
  return sha256Hex(text);
}

/** Cuts a file into its sections, and long sections into pieces. Blank sections are left out. */
export function chunkMarkdown(content: string): MemoryChunk[] {
  const chunks: MemoryChunk[] = [];
  let lines: string[] = [];
  let length = 0;
  const close = (endLine: number): void => {
    const text = lines.join('\n');
    if (text.replaceAll('§', '').trim() !== '') {
      chunks.push({ startLine: endLine - lines.length + 1, endLine, hash: hashText(text), text });
    }
    lines = [];
    length = 0;
  };
  const all = content.split(/\r\n|\r|\n/);
  for (const [index, line] of all.entries()) {
    const isFull = length + line.length > maxChunkLength;
    if (lines.length > 0 && (isFull || sectionStart.test(line))) close(index);
    lines.push(line);
    length += line.length + 1;
  }
  close(all.length);
  return chunks;
}
