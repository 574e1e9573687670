import { atom, useAtom, useStore, type WritableAtom } from 'jotai';
import * as z from 'zod';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { forgetStored, readStored, writeStored } from '#renderer/platform/storage/page-storage.ts';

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

const writtenSchema = z.object({
  text: z.string(),
  mentions: z.array(mentionSchema),
  attachments: z.array(attachmentSchema),
  /** Under which it was sent before the window went away: sent again with the same id, it counts once. */
  userMessageId: z.string().optional(),
});

const outgoingSchema = writtenSchema.extend({
  userMessageId: z.string(),
  mode: interactionModeSchema,
});

const draftSchema = writtenSchema.extend({
  /** Stays for the next message. */
  mode: interactionModeSchema.optional(),
  /** The messages before, in their order, until they are safe. */
  outgoing: z.array(outgoingSchema).default([]),
});

export type Mention = z.infer<typeof mentionSchema>;
export type Attachment = z.infer<typeof attachmentSchema>;
export type InteractionMode = z.infer<typeof interactionModeSchema>;
/** A message before it is sent. */
export type Draft = z.infer<typeof draftSchema>;
/** A message that its writer has sent, and that has not arrived yet. */
export type Outgoing = z.infer<typeof outgoingSchema>;

const nothingWritten = { text: '', mentions: [], attachments: [], userMessageId: undefined };
export const emptyDraft: Draft = { ...nothingWritten, outgoing: [] };

export function isEmptyDraft({ text, attachments }: Pick<Draft, 'text' | 'attachments'>): boolean {
  return text.trim() === '' && attachments.length === 0;
}

/** What is written goes on its way, and the next message begins. */
export function sendOff(draft: Draft, mode: InteractionMode): Draft {
  const { text, mentions, attachments, userMessageId = crypto.randomUUID() } = draft;
  const message = { text, mentions, attachments, userMessageId, mode };
  return { ...draft, ...nothingWritten, outgoing: [...draft.outgoing, message] };
}

/** The messages that were on their way stand again before what was written since. */
export function takeBack({ outgoing, ...draft }: Draft): Draft {
  const messages = [...outgoing, draft].filter((message) => !isEmptyDraft(message));
  const [only] = messages;
  if (messages.length < 2) return { ...draft, ...only, outgoing: [] };
  return {
    ...draft,
    text: messages.flatMap(({ text }) => text || []).join('\n\n'),
    mentions: messages.flatMap(({ mentions }) => mentions),
    attachments: messages.flatMap(({ attachments }) => attachments),
    outgoing: [],
  };
}

type DraftAtom = WritableAtom<Draft, [(before: Draft) => Draft], void>;

const draftAtoms = new Map<string, DraftAtom>();

function keyOf(owner: string, conversation: string): string {
  return `draft:${owner}:${conversation}`;
}

/** Waits for its writer, also over a restart. */
function draftAtom(owner: string, conversation: string): DraftAtom {
  const key = keyOf(owner, conversation);
  const known = draftAtoms.get(key);
  if (known) return known;
  const changed = atom<Draft | undefined>(undefined);
  const created: DraftAtom = atom(
    (get) => get(changed) ?? takeBack(readStored(key, draftSchema) ?? emptyDraft),
    (get, set, change) => {
      const next = change(get(created));
      set(changed, next);
      const isWorthKeeping = !isEmptyDraft(next) || next.mode || next.outgoing.length > 0;
      writeStored(key, isWorthKeeping ? next : undefined);
    },
  );
  draftAtoms.set(key, created);
  return created;
}

/** Names the draft of a conversation in a task. */
export function draftInTask(chatId: string, subChatId: string): string {
  return `${chatId}/${subChatId}`;
}

/** For a task that is gone for good. */
export function forgetDrafts(owner: string, chatId: string): void {
  const prefix = keyOf(owner, draftInTask(chatId, ''));
  forgetStored(prefix);
  for (const key of draftAtoms.keys()) if (key.startsWith(prefix)) draftAtoms.delete(key);
}

export function useDraftAtom(conversation: string): DraftAtom {
  return draftAtom(usePageSession().scope.identityKey, conversation);
}

/** What somebody writes in a conversation, or for a new one. */
export function useDraft(conversation: string) {
  return useAtom(useDraftAtom(conversation));
}

/** Takes what was written in one conversation to another, but for the message that has just arrived. */
export function useMoveDraft(): (from: string, to: string, arrivedId: string) => void {
  const store = useStore();
  const { identityKey } = usePageSession().scope;
  return (from, to, arrivedId) => {
    const source = draftAtom(identityKey, from);
    const { mode, outgoing, ...written } = store.get(source);
    const waiting = outgoing.filter(({ userMessageId }) => userMessageId !== arrivedId);
    if (isEmptyDraft(written) && waiting.length === 0) return;
    store.set(draftAtom(identityKey, to), (now) => ({
      ...now,
      ...written,
      outgoing: [...now.outgoing, ...waiting],
    }));
    store.set(source, () => ({ ...emptyDraft, mode }));
  };
}
