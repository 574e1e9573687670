import { atom, useAtom, type WritableAtom } from 'jotai';
import * as z from 'zod';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { parseJson } from '#shared/json.ts';

const log = createPageLogger('Drafts');

/** A file, a skill or the like inside the text, where it stands as its label. */
const mentionSchema = z.object({
  /** As it is read: "@report.pdf". */
  label: z.string(),
  /** As it is sent: "@[file:local:docs/report.pdf]". */
  token: z.string(),
});

const attachmentSchema = z.object({
  id: z.string(),
  name: z.string(),
  mediaType: z.string(),
  size: z.number(),
  /** Where the file lies; a pasted text has none. */
  path: z.string().optional(),
  /** The user's own file, and not a copy that was made for the message. */
  isOwnFile: z.boolean().optional(),
  text: z.string().optional(),
});

/** Whether the agent gets to work, or first only says how. */
const interactionModeSchema = z.enum(['agent', 'plan']);

const draftSchema = z.object({
  text: z.string(),
  mentions: z.array(mentionSchema),
  attachments: z.array(attachmentSchema),
  /** Stays for the next message. */
  mode: interactionModeSchema.optional(),
  /**
   * The id under which it is being sent. Should the window be reloaded meanwhile, the same message is sent
   * with the same id and so counts once.
   */
  userMessageId: z.string().optional(),
});

export type Mention = z.infer<typeof mentionSchema>;
export type Attachment = z.infer<typeof attachmentSchema>;
export type InteractionMode = z.infer<typeof interactionModeSchema>;
/** A message before it is sent. */
export type Draft = z.infer<typeof draftSchema>;

export const emptyDraft: Draft = { text: '', mentions: [], attachments: [] };

export function isEmptyDraft({ text, attachments }: Draft): boolean {
  return text.trim() === '' && attachments.length === 0;
}

type DraftAtom = WritableAtom<Draft, [(before: Draft) => Draft], void>;

const draftAtoms = new Map<string, DraftAtom>();

/** Lasts as long as the window, also over a reload, and is gone from this computer with it. */
function draftAtom(owner: string, conversation: string): DraftAtom {
  const key = `draft:${owner}:${conversation}`;
  const known = draftAtoms.get(key);
  if (known) return known;
  const changed = atom<Draft | undefined>(undefined);
  const created: DraftAtom = atom(
    (get) => get(changed) ?? readDraft(key),
    (get, set, change) => {
      const next = change(get(created));
      set(changed, next);
      keepDraft(key, next);
    },
  );
  draftAtoms.set(key, created);
  return created;
}

export function useDraftAtom(conversation: string): DraftAtom {
  return draftAtom(usePageSession().scope.identityKey, conversation);
}

/** What somebody writes in a conversation, or for a new one. */
export function useDraft(conversation: string) {
  return useAtom(useDraftAtom(conversation));
}

function readDraft(key: string): Draft {
  const stored = sessionStorage.getItem(key);
  return (stored && draftSchema.safeParse(parseJson(stored)).data) || emptyDraft;
}

function keepDraft(key: string, draft: Draft): void {
  try {
    sessionStorage.setItem(key, JSON.stringify(draft));
  } catch (error) {
    // The browser keeps a few megabytes for us. The draft still lives as long as the page.
    log.info('A draft is too large to be kept', { error: String(error) });
  }
}
