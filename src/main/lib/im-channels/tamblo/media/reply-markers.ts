import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { detachLocalFiles } from '../../framework/platform-adapter/local-references.ts';

const fileSchema = z.object({
  path: z.string().min(1),
  fileName: z.string().min(1),
  /** As the platform expects it, for example the extension. */
  fileType: z.string().optional(),
});
const videoSchema = z.object({ path: z.string().min(1) });

export type FileMarker = z.infer<typeof fileSchema>;

type MarkerTag = 'FILE' | 'AUDIO' | 'VIDEO';

/** No marker is longer, since it holds little more than a path. */
const maxMarkerLength = 5000;

/** Matches `[FILE:{"path": "…"}]`. Brackets inside the object's texts do not end the marker. */
const markerPattern = (tags: string): RegExp =>
  new RegExp(String.raw`^\[(?:${tags}):(\s*\{(?:"(?:[^"\\]|\\.)*"|[^"{}])*\}\s*|[^\]\n]*)\]`);

/** Removes markers, with the line if one stands alone on it. */
function removeMarkers(text: string, tags: string, onMarker?: (json: string) => void): string {
  const marker = markerPattern(tags);
  const kept: string[] = [];
  let position = 0;
  for (const { index } of text.matchAll(new RegExp(String.raw`\[(?:${tags}):`, 'g'))) {
    const found = index < position ? null : marker.exec(text.slice(index, index + maxMarkerLength));
    if (!found) continue;
    onMarker?.(found[1]!);
    const end = skipBlanks(text, index + found[0].length, 1);
    const endsLine = end === text.length || text[end] === '\n';
    const start = skipBlanks(text, index - 1, -1);
    const isAlone = endsLine && start >= position && text[start] === '\n';
    kept.push(text.slice(position, isAlone ? start : index));
    position = endsLine ? end : index + found[0].length;
  }
  return kept.join('') + text.slice(position);
}

/** Returns the position of the next character in this direction that is no blank. */
function skipBlanks(text: string, start: number, step: 1 | -1): number {
  let position = start;
  while (text[position] === ' ' || text[position] === '\t') position += step;
  return position;
}

export function extractFileMarkers(
  text: string,
  log: CategoryLogger,
): { cleanedContent: string; fileInfos: FileMarker[] } {
  const { cleanedContent, found } = extractMarkers(text, 'FILE', fileSchema, log);
  return { cleanedContent, fileInfos: found };
}

/** Takes the markers out of the text. Those that cannot be read are dropped. */
export function extractMarkers<Marker>(
  text: string,
  tag: MarkerTag,
  schema: z.ZodType<Marker>,
  log: CategoryLogger,
): { cleanedContent: string; found: Marker[] } {
  const found: Marker[] = [];
  const cleanedContent = removeMarkers(text, tag, (json) => {
    const marker = schema.safeParse(parseJson(json));
    if (marker.success) found.push(marker.data);
    else log.warn('Failed to parse file marker', { tag });
  });
  return { cleanedContent: cleanedContent.trim(), found };
}

export const extractAudioMarkers = (text: string, log: CategoryLogger) =>
  extractMarkers(text, 'AUDIO', fileSchema, log);

export const extractVideoMarkers = (text: string, log: CategoryLogger) =>
  extractMarkers(text, 'VIDEO', videoSchema, log);

/**
 * Hides markers and the addresses of local files in an answer that still grows, also those whose end is not there yet.
 */
export function hideMarkers(text: string): string {
  const visible = removeMarkers(text, 'FILE|AUDIO|VIDEO');
  const lastLine = visible.lastIndexOf('\n') + 1;
  const open = visible.slice(lastLine).search(/\[(?:FILE|AUDIO|VIDEO):/);
  return detachLocalFiles(open < 0 ? visible : visible.slice(0, lastLine + open)).text;
}
