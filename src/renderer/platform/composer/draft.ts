import { atom, useAtom, useStore, type WritableAtom } from 'jotai';
import * as z from 'zod';
import { skillCreationPartSchema } from '#shared/messages/parts.ts';
import { previewAnnotationRecordSchema } from '../annotations/reference.ts';
import { usePageSession } from '../identity/page-context.ts';
import { forgetPrivate, readPrivate, writePrivate } from '../storage/private-storage.ts';

/** A reference to a file, skill or similar item. The draft's text contains its label. */
const mentionSchema = z.object({
  /** The displayed form: "@report.pdf". */
  label: z.string(),
  /** The submitted form: "@[file:local:docs/report.pdf]". */
  token: z.string(),
  /** Says what to type after a command, such as "[customer]". */
  hint: z.string().optional(),
});

const attachmentSchema = z.object({
  id: z.string(),
  name: z.string(),
  mediaType: z.string(),
  size: z.number(),
  /** Missing for pasted text. */
  path: z.string().optional(),
  /** True for the user's original file, false for an uploaded copy. */
  isOwnFile: z.boolean().optional(),
  text: z.string().optional(),
});

/** In "plan" mode the agent only proposes a plan and changes nothing. */
const interactionModeSchema = z.enum(['agent', 'plan']);

const writtenSchema = z.object({
  text: z.string(),
  mentions: z.array(mentionSchema),
  attachments: z.array(attachmentSchema),
  annotations: z.array(previewAnnotationRecordSchema).optional(),
  /** Marks a message that asks for a new skill. */
  skillCreation: skillCreationPartSchema.optional(),
  /** The beginning of the text, if the application has suggested it. The next suggestion replaces it. */
  suggestedText: z.string().optional(),
  /** The id of an interrupted send. Reusing it after a reload keeps the message from being duplicated. */
  userMessageId: z.string().optional(),
});

const outgoingSchema = writtenSchema.extend({
  userMessageId: z.string(),
  mode: interactionModeSchema,
});

const draftSchema = writtenSchema.extend({
  /** The mode carries over to the next message. */
  mode: interactionModeSchema.optional(),
  /** Sent messages that the main process has not acknowledged yet, oldest first. */
  outgoing: z.array(outgoingSchema).default([]),
});

export type Mention = z.infer<typeof mentionSchema>;
export type Attachment = z.infer<typeof attachmentSchema>;
export type InteractionMode = z.infer<typeof interactionModeSchema>;
/** An unsent message. */
export type Draft = z.infer<typeof draftSchema>;
/** A sent message that the main process has not acknowledged yet. */
export type Outgoing = z.infer<typeof outgoingSchema>;

const nothingWritten = {
  text: '',
  mentions: [],
  attachments: [],
  annotations: undefined,
  skillCreation: undefined,
  suggestedText: undefined,
  userMessageId: undefined,
};
export const emptyDraft: Draft = { ...nothingWritten, outgoing: [] };

export function isEmptyDraft(draft: Pick<Draft, 'text' | 'attachments' | 'annotations'>): boolean {
  return draft.text.trim() === '' && draft.attachments.length === 0 && !draft.annotations?.length;
}

/** Puts a suggested text into the draft, before what the user has written. */
export function insertSuggestion(
  draft: Draft,
  { text, mentions }: Pick<Draft, 'text' | 'mentions'>,
): Draft {
  const { suggestedText = '' } = draft;
  const isUnchanged = draft.text.startsWith(suggestedText);
  const written = (isUnchanged ? draft.text.slice(suggestedText.length) : draft.text).trimStart();
  const gap = written && !/\s$/.test(text) ? '\n\n' : '';
  const labels = mentions.map(({ label }) => label);
  return {
    ...draft,
    text: text + gap + written,
    mentions: [...mentions, ...draft.mentions.filter(({ label }) => !labels.includes(label))],
    suggestedText: text,
    skillCreation: undefined,
    userMessageId: undefined,
  };
}

/** Moves the draft's content to the outgoing messages and empties the draft. */
export function moveToOutgoing(draft: Draft, mode: InteractionMode): Draft {
  const { text, mentions, attachments, annotations, skillCreation } = draft;
  const { userMessageId = crypto.randomUUID() } = draft;
  const written = { text, mentions, attachments, annotations, skillCreation };
  const message = { ...written, userMessageId, mode };
  return { ...draft, ...nothingWritten, outgoing: [...draft.outgoing, message] };
}

/** Puts the outgoing messages back into the draft, before any text typed since. */
export function restoreOutgoing({ outgoing, ...draft }: Draft): Draft {
  const messages = [...outgoing, draft].filter((message) => !isEmptyDraft(message));
  const [only] = messages;
  if (messages.length < 2) return { ...draft, ...only, outgoing: [] };
  return {
    ...draft,
    text: messages.flatMap(({ text }) => text || []).join('\n\n'),
    mentions: messages.flatMap(({ mentions }) => mentions),
    attachments: messages.flatMap(({ attachments }) => attachments),
    annotations: messages.flatMap(({ annotations }) => annotations ?? []),
    outgoing: [],
  };
}

type DraftAtom = WritableAtom<Draft, [(before: Draft) => Draft], void>;

const draftAtoms = new Map<string, DraftAtom>();

function keyOf(owner: string, conversation: string): string {
  return `draft:${owner}:${conversation}`;
}

/** Returns the atom of a draft, which is stored so that it survives a restart. */
export function draftAtom(owner: string, conversation: string): DraftAtom {
  const key = keyOf(owner, conversation);
  const known = draftAtoms.get(key);
  if (known) return known;
  const changed = atom<Draft | undefined>(undefined);
  const created: DraftAtom = atom(
    (get) => get(changed) ?? restoreOutgoing(readPrivate(key, draftSchema) ?? emptyDraft),
    (get, set, change) => {
      const next = change(get(created));
      set(changed, next);
      const isWorthKeeping = !isEmptyDraft(next) || next.mode || next.outgoing.length > 0;
      writePrivate(key, isWorthKeeping ? next : undefined);
    },
  );
  draftAtoms.set(key, created);
  return created;
}

/** The key under which the draft of the next task is stored. */
export const newTaskDraft = 'new';

/** Returns the draft key of a conversation. */
export function draftInTask(chatId: string, subChatId: string): string {
  return `${chatId}/${subChatId}`;
}

/** Removes the drafts of a permanently deleted task. */
export function forgetDrafts(owner: string, chatId: string): void {
  const prefix = keyOf(owner, draftInTask(chatId, ''));
  forgetPrivate(prefix);
  for (const key of draftAtoms.keys()) if (key.startsWith(prefix)) draftAtoms.delete(key);
}

export function useDraftAtom(conversation: string): DraftAtom {
  return draftAtom(usePageSession().scope.identityKey, conversation);
}

/** Returns the draft of a conversation, or of a new task, and its setter. */
export function useDraft(conversation: string) {
  return useAtom(useDraftAtom(conversation));
}

/**
 * Returns a function that moves a draft to another conversation, without the message `arrivedId`. It returns whether
 * further messages wait there to be sent.
 */
export function useMoveDraft(): (from: string, to: string, arrivedId: string) => boolean {
  const store = useStore();
  const { identityKey } = usePageSession().scope;
  return (from, to, arrivedId) => {
    const source = draftAtom(identityKey, from);
    const { mode, outgoing, ...written } = store.get(source);
    const waiting = outgoing.filter(({ userMessageId }) => userMessageId !== arrivedId);
    if (isEmptyDraft(written) && waiting.length === 0) return false;
    store.set(draftAtom(identityKey, to), (now) => ({
      ...now,
      ...written,
      outgoing: [...now.outgoing, ...waiting],
    }));
    store.set(source, () => ({ ...emptyDraft, mode }));
    return waiting.length > 0;
  };
}
