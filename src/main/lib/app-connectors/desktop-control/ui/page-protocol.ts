import * as z from 'zod';

const box = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

export type PageBox = z.infer<typeof box>;

/** What the inspection script is asked to do. */
export type PageRequest =
  /** `refs` holds a fresh id for each element that the answer may name. */
  | { kind: 'observe'; observation: string; refs: string[] }
  | { kind: 'release'; observation: string }
  | { kind: 'metadata' }
  /** Scrolls the element into view and lets only it receive the next click, until `confirm`. */
  | { kind: 'aim'; observation: string; ref: string }
  /** Returns an error if the click would have reached something else. It has then had no effect. */
  | { kind: 'confirm' }
  /** Gives a text field the focus, with its text selected, so that typing replaces it. */
  | { kind: 'focus'; observation: string; ref: string }
  | { kind: 'select'; observation: string; ref: string; option: string }
  | { kind: 'media_stop' };

const elementSchema = z.object({
  ref: z.string(),
  role: z.string().max(128),
  name: z.string().max(512),
  box,
  /** Missing for elements without one, and for sensitive fields. */
  value: z.string().optional(),
  checked: z.boolean().optional(),
  disabled: z.boolean().optional(),
  focused: z.boolean().optional(),
  sensitive: z.boolean().optional(),
  /** The choices of a list. */
  options: z.array(z.string()).optional(),
});

const viewportSchema = z.object({
  width: z.number(),
  height: z.number(),
  scroll_x: z.number(),
  scroll_y: z.number(),
});

export const pageErrorCodes = [
  'UI_STALE_ELEMENT',
  'UI_ELEMENT_NOT_VISIBLE',
  'UI_ELEMENT_DISABLED',
  'UI_ELEMENT_COVERED',
  'UI_ACTION_FAILED',
] as const;

export const pageResultSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('observation'),
    elements: z.array(elementSchema),
    viewport: viewportSchema,
    truncated: z.boolean(),
    /** Parts of the page whose content is not among the elements, such as embedded pages. */
    unsupported_regions: z.array(z.object({ kind: z.string(), box })),
    /** Tells this document from a later one. */
    signature: z.string(),
  }),
  z.object({
    kind: z.literal('metadata'),
    sensitive: z.boolean(),
    uninspected_frames: z.int().nonnegative(),
    viewport: viewportSchema,
    signature: z.string(),
  }),
  z.object({ kind: z.literal('error'), code: z.enum(pageErrorCodes) }),
  z.object({
    kind: z.literal('target'),
    x: z.number(),
    y: z.number(),
    /** True if a click opens the system's dialog for choosing files, which only the user can operate. */
    opens_file_dialog: z.boolean(),
  }),
  z.object({ kind: z.literal('done') }),
]);

export type PageResult = z.infer<typeof pageResultSchema>;
export type PageResultOf<Kind extends PageResult['kind']> = Extract<PageResult, { kind: Kind }>;
