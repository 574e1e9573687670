import * as z from 'zod';

// These messages travel on the page's channel "guests".

const place = { x: z.number(), y: z.number() };
/** A sum of 1 for Alt, 2 for Control, 4 for Meta and 8 for Shift. */
const modifiers = z.number().int().min(0).max(15);
const size = z.number().min(1).max(8192);

const actions = z.discriminatedUnion('type', [
  /** Shows the newest guest of the slot, also one that opens later. Repeat it when the size changes. */
  z.object({
    type: z.literal('show'),
    slot: z.string(),
    width: size,
    height: size,
    scale: z.number().min(0.25).max(8),
  }),
  z.object({ type: z.literal('hide') }),
  /** Confirms that a picture was drawn, which asks for the next one. */
  z.object({ type: z.literal('drawn'), picture: z.number() }),
  z.object({
    type: z.literal('pointer'),
    ...place,
    kind: z.enum(['mouseMoved', 'mousePressed', 'mouseReleased']),
    button: z.enum(['none', 'left', 'middle', 'right', 'back', 'forward']),
    buttons: z.number().int(),
    clickCount: z.number().int().max(3),
    modifiers,
  }),
  z.object({
    type: z.literal('wheel'),
    ...place,
    deltaX: z.number(),
    deltaY: z.number(),
    modifiers,
  }),
  z.object({
    type: z.literal('key'),
    kind: z.enum(['down', 'up']),
    key: z.string(),
    code: z.string(),
    keyCode: z.number().int(),
    location: z.number().int(),
    /** The text that the key types, if any. */
    text: z.string().optional(),
    isRepeat: z.boolean(),
    modifiers,
  }),
  /** Shows the unfinished text of an input method. An empty text removes it. */
  z.object({ type: z.literal('compose'), text: z.string() }),
  z.object({ type: z.literal('insert'), text: z.string() }),
  z.object({
    type: z.literal('paste'),
    text: z.string().optional(),
    html: z.string().optional(),
    image: z.instanceof(Uint8Array).optional(),
  }),
  z.object({ type: z.literal('focus'), isFocused: z.boolean() }),
  z.object({
    type: z.literal('command'),
    command: z.enum(['back', 'forward', 'reload', 'copy', 'cut', 'selectAll', 'close']),
  }),
  z.object({
    type: z.literal('answer'),
    question: z.number(),
    isAccepted: z.boolean(),
    text: z.string().optional(),
    password: z.string().optional(),
  }),
]);

/** What a guest view asks of the shell. `view` tells the views of one page apart. */
export const guestViewRequestSchema = z.intersection(z.object({ view: z.number() }), actions);

export type GuestViewAction = z.infer<typeof actions>;

/** A question of the site, which waits for the user's answer. */
export interface GuestQuestion {
  id: number;
  kind: 'alert' | 'confirm' | 'prompt' | 'leave' | 'login' | 'resend';
  /** The site that asks. */
  site: string;
  text: string;
  /** The suggested answer of a prompt. */
  suggestion: string;
}

export interface GuestViewState {
  address: string;
  title: string;
  isLoading: boolean;
  isCrashed: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** The browser's name for the failure of the shown address, such as "ERR_NAME_NOT_RESOLVED". */
  failure: string | null;
  question: GuestQuestion | null;
  /** Whether this is a window that covers its opener, such as that of a sign-in. The command "close" closes it. */
  isPopup: boolean;
}

/** What the shell tells a guest view. */
export type GuestViewEvent = { view: number } & (
  | { type: 'picture'; picture: number; image: Uint8Array<ArrayBuffer> }
  /** `null` while the slot has no guest. */
  | { type: 'state'; state: GuestViewState | null }
  | { type: 'cursor'; cursor: string }
  /** Where the guest's text cursor is, for the window of the input method. */
  | { type: 'caret'; x: number; y: number; height: number }
  | { type: 'copied'; text?: string; html?: string; image?: Uint8Array<ArrayBuffer> }
);
