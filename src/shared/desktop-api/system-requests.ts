import * as z from 'zod';
import type { ExtractedFile } from '../knowledge-bases/extracted-file.ts';

export const THEME_APPEARANCE_IPC = {
  get: 'theme-appearance:get',
  update: 'theme-appearance:update',
  changed: 'theme-appearance:changed',
} as const;

/** How the application looks: its brightness and the name of its colour. */
export const themeAppearanceSchema = z.strictObject({
  brightness: z.enum(['system', 'light', 'dark']).exactOptional(),
  color: z
    .string()
    .regex(/^[a-z][a-z0-9-]{0,31}$/)
    .exactOptional(),
});

export type ThemeAppearance = z.infer<typeof themeAppearanceSchema>;

/** A file or folder on the clipboard. */
export interface ClipboardFileEntry {
  path: string;
  name: string;
}

export type FileReferenceResult =
  | {
      status: 'ok';
      source: string;
      entries: ClipboardFileEntry[];
      /** Counts the references that name no local file. */
      rejectedCount: number;
      /** True if there were more than the limit. */
      truncated: boolean;
    }
  | { status: 'invalid'; reason: string }
  | { status: 'none' };

/** What a page reports after a part of it has crashed. */
export const renderCrashSchema = z.looseObject({
  message: z.string(),
  boundaryName: z.string().min(1),
  localEventId: z.string().regex(/^[0-9a-f]{32}$/),
  windowName: z.string(),
  isStartupCrash: z.boolean(),
  dedupeCount: z.number(),
  capReached: z.boolean(),
});

export type RenderCrash = z.infer<typeof renderCrashSchema>;

export const customMonitoringEventSchema = z.object({
  name: z.string().min(1),
  properties: z.record(z.string(), z.unknown()).optional(),
  group: z.string().optional(),
  value: z.number().optional(),
});

/** The requests about the system's services, by channel: their arguments and replies. */
export interface SystemRequests {
  'clipboard:read-text': () => string;
  'clipboard:available-formats': () => string[];
  'clipboard:read-file-references': () => FileReferenceResult;
  /** Returns the image as a PNG data URL, or null if there is none. */
  'clipboard:read-image': () => string | null;
  'clipboard:write-image': (dataUrl: string) => void;
  'clipboard:paste': () => void;
  'clipboard:write': (text: string) => void;
  'clipboard:write-rich-text': (text: string, html: string) => void;
  /** Takes the path of a picked archive, or its content in a browser that does not tell paths. */
  'knowledge-base:extract-zip-archive': (zip: string | Uint8Array) => { files: ExtractedFile[] };
  'theme:get-os-prefers-dark': () => boolean;
  'theme-appearance:get': () => ThemeAppearance;
  'theme-appearance:update': (patch: ThemeAppearance) => ThemeAppearance;
}

/** The one-way messages about the system's services, by channel: their arguments. */
export interface SystemMessages {
  'observability:report-react-crash': [crash: unknown];
  'observability:rum-send-custom': [event: unknown];
}

export interface SystemEvents {
  'theme-appearance:changed': ThemeAppearance;
}
