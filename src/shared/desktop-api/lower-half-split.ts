import * as z from 'zod';
import { sessionRefSchema } from '../in-app-browser/session-ref.ts';

export const LOWER_HALF_SPLIT_IPC = {
  enter: 'lower-half-split:enter',
  updateTarget: 'lower-half-split:update-target',
  requestExit: 'lower-half-split:request-exit',
  getState: 'lower-half-split:get-state',
  getTarget: 'lower-half-split:get-target',
  targetChanged: 'lower-half-split:target-changed',
  stateChanged: 'lower-half-split:state-changed',
} as const;

/** Reports the width of the window buttons that HarmonyOS draws inside the page, in native pixels. */
export const CAPTION_WIDTH_CHANGED = 'caption-buttons:width-changed';
export const CAPTION_HEADER = 'caption-buttons:header';

/** The header of a page, beside whose content the buttons are drawn. */
export const captionHeaderSchema = z.object({
  height: z.number(),
  isDark: z.boolean(),
  /** The room that the page leaves for the buttons. */
  width: z.number(),
});

const cloudSourceSchema = z.unknown().transform((cloudSource, context) => {
  const { data } = sessionRefSchema.safeParse({ cloudSource });
  if (data && 'cloudSource' in data) return data.cloudSource;
  context.addIssue({ code: 'custom', message: 'Browser task source is unavailable' });
  return z.NEVER;
});

/** What the lower window shows: modules of the task that the upper window shows. */
const lowerHalfSplitTargetSchema = z.object({
  layoutScopeId: z.string().min(1),
  chatId: z.string().min(1),
  subChatId: z.string().min(1).optional(),
  tabs: z
    .array(
      z.object({
        id: z.string().min(1),
        /** "browser" for a tab of the in-app browser. */
        type: z.string().min(1),
        config: z.record(z.string(), z.unknown()).optional(),
      }),
    )
    .max(50),
  /** The cloud task whose browser tabs are shown, instead of those of the conversation. */
  cloudSource: cloudSourceSchema.optional(),
});

export type LowerHalfSplitTarget = z.infer<typeof lowerHalfSplitTargetSchema>;

export function parseLowerHalfSplitTarget(payload: unknown) {
  return lowerHalfSplitTargetSchema.safeParse(payload);
}

export interface LowerHalfSplitState {
  /** Whether the device is held so that the screen below can show a second window. */
  isAvailable: boolean;
  isActive: boolean;
}

export type LowerHalfSplitResult = { ok: true } | { ok: false; error: string };

export interface LowerHalfSplitRequests {
  'lower-half-split:enter': (target: unknown) => LowerHalfSplitResult;
  'lower-half-split:update-target': (target: unknown) => LowerHalfSplitResult;
  'lower-half-split:request-exit': () => boolean;
  'lower-half-split:get-state': () => LowerHalfSplitState;
  /** Returns null for every page but the lower window's. */
  'lower-half-split:get-target': () => LowerHalfSplitTarget | null;
}

export interface LowerHalfSplitMessages {
  'caption-buttons:header': [header: z.infer<typeof captionHeaderSchema>];
}

export interface LowerHalfSplitEvents {
  'lower-half-split:target-changed': LowerHalfSplitTarget;
  'lower-half-split:state-changed': LowerHalfSplitState;
  'caption-buttons:width-changed': number;
}
