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

/** Matches `[FILE:{"path": "…"}]`. Brackets inside the object's texts do not end the marker. */
const markerPattern = (tags: string): RegExp =>
  new RegExp(
    String.raw`(\n[ \t]*)?\[(?:${tags}):\s*(\{(?:"(?:[^"\\]|\\.)*"|[^"{}])*\}|[^\]\n]*)\s*\]` +
      String.raw`(?:([ \t]*(?=\n|$))|)`,
    'g',
  );

/** Removes markers, with the line if one stands alone on it. */
function removeMarkers(text: string, tags: string, onMarker?: (json: string) => void): string {
  return text.replace(
    markerPattern(tags),
    (_all, before: string | undefined, json: string, after: string | undefined) => {
      onMarker?.(json);
      return after === undefined ? (before ?? '') : '';
    },
  );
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
  return detachLocalFiles(visible.replace(/\[(?:FILE|AUDIO|VIDEO):[^\n]*$/, '')).text;
}
