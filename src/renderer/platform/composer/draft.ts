import { atom, useAtom, useStore, type WritableAtom } from 'jotai';
import * as z from 'zod/mini';
import { skillCreationPartSchema } from '#shared/messages/parts.ts';
import { previewAnnotationRecordSchema } from '../annotations/reference.ts';
import { usePageSession } from '../identity/page-context.ts';
import { joinTexts } from './mentions.ts';
import {
  forgetPrivate,
  isPrivateStorageOf,
  onPrivateChanged,
  peekPrivate,
  readPrivate,
  writePrivate,
} from '../storage/private-storage.ts';

/** A reference to a file, skill or similar item. The draft's text contains its label. */
const mentionSchema = z.object({
  /** The displayed form: "@report.pdf". */
  label: z.string(),
  /** The submitted form: "@[file:local:docs/report.pdf]". */
  token: z.string(),
  /** Says what to type after a command, such as "[customer]". */
  hint: z.optional(z.string()),
});

const attachmentSchema = z.object({
  id: z.string(),
  name: z.string(),
  mediaType: z.string(),
  /** Missing if the file lies elsewhere. */
  size: z.optional(z.number()),
  /** Missing for pasted text. */
  path: z.optional(z.string()),
  /** True for the user's original file, false for an uploaded copy. */
  isOwnFile: z.optional(z.boolean()),
  /** The conversation for which the copy was uploaded. It is missing once the file has been part of a message. */
  uploadedTo: z.optional(z.string()),
  text: z.optional(z.string()),
  /** Marks a text that a view beside the conversation keeps up to date until it is sent. */
  standardAttachment: z.optional(
    z.object({
      sourceKey: z.string(),
      reference: z.object({
        id: z.string(),
        version: z.int().check(z.positive()),
        key: z.string(),
      }),
    }),
  ),
});

/** Says which references a view has added to the draft, also those that have been removed again. */
const referenceSourceSchema = z.object({
  /** Rises when a reference is removed. */
  revision: z.int(),
  creations: z.record(z.string(), z.object({ state: z.enum(['created', 'removed']) })),
});

/** In "plan" mode the agent only proposes a plan and changes nothing. */
const interactionModeSchema = z.enum(['agent', 'plan']);

const writtenSchema = z.object({
  text: z.string(),
  mentions: z.array(mentionSchema),
  attachments: z.array(attachmentSchema),
  annotations: z.optional(z.array(previewAnnotationRecordSchema)),
  references: z.optional(z.record(z.string(), referenceSourceSchema)),
  /** What was pasted into the text, or suggested by the application. */
  pasted: z.optional(z.array(z.string())),
  /** Marks a message that asks for a new skill. */
  skillCreation: z.optional(skillCreationPartSchema),
  /** The beginning of the text, if the application has suggested it. The next suggestion replaces it. */
  suggestedText: z.optional(z.string()),
  /** The model of the task that the message starts, if the user has chosen one. */
  modelLevel: z.optional(z.string()),
  /** The id of an interrupted send. Reusing it after a reload keeps the message from being duplicated. */
  userMessageId: z.optional(z.string()),
});

const outgoingSchema = z.extend(writtenSchema, {
  userMessageId: z.string(),
  mode: interactionModeSchema,
});

/** Says where a new task works: in a project, in a folder, or, with neither, in its own workspace. */
const workplaceSchema = z.object({
  localProjectId: z.optional(z.string()),
  folder: z.optional(z.string()),
  /** True if the user has not chosen it, but begun in a project. */
  isGiven: z.optional(z.boolean()),
  /** True if the task runs in the background, where it has a folder of its own. */
  isInBackground: z.optional(z.boolean()),
  /** The user's other computer that runs the task, in a folder of its own. */
  computer: z.optional(z.object({ deviceId: z.string(), name: z.string() })),
});

/** A task of a campaign, which rewards the user for it. */
export const marketingTaskSchema = z.object({
  id: z.string().check(z.minLength(1)),
  name: z.string().check(z.minLength(1)),
  rewardPoints: z.optional(z.int()),
});
export type MarketingTask = z.infer<typeof marketingTaskSchema>;

const draftSchema = z.extend(writtenSchema, {
  workplace: z.optional(workplaceSchema),
  /** The workbench package that the new task works with, if the user has chosen one. */
  workbenchId: z.optional(z.string()),
  /** The campaign's task that the new task carries out. */
  marketingTask: z.optional(marketingTaskSchema),
  /** The mode carries over to the next message. */
  mode: z.optional(interactionModeSchema),
  /** Sent messages that the main process has not acknowledged yet, oldest first. */
  outgoing: z._default(z.array(outgoingSchema), []),
});

export type Mention = z.infer<typeof mentionSchema>;
export type Attachment = z.infer<typeof attachmentSchema>;
export type InteractionMode = z.infer<typeof interactionModeSchema>;
export type Workplace = z.infer<typeof workplaceSchema>;
/** An unsent message. */
export type Draft = z.infer<typeof draftSchema>;
/** A sent message that the main process has not acknowledged yet. */
export type Outgoing = z.infer<typeof outgoingSchema>;

const nothingWritten = {
  text: '',
  mentions: [],
  attachments: [],
  annotations: undefined,
  references: undefined,
  skillCreation: undefined,
  suggestedText: undefined,
  pasted: undefined,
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
  return {
    ...draft,
    ...joinTexts(
      [
        { text, mentions },
        { text: written, mentions: draft.mentions },
      ],
      gap,
    ),
    suggestedText: text,
    pasted: [...(draft.pasted ?? []), text],
    skillCreation: undefined,
    userMessageId: undefined,
  };
}

/** Moves the draft's content to the outgoing messages and empties the draft. */
export function moveToOutgoing(draft: Draft, mode: InteractionMode): Draft {
  const { text, mentions, annotations, pasted, skillCreation, modelLevel } = draft;
  // A view changes only what has not been sent, and only such an upload may be deleted.
  const attachments = draft.attachments.map(
    ({ standardAttachment: _source, uploadedTo: _owner, ...each }) => each,
  );
  const { userMessageId = crypto.randomUUID() } = draft;
  const written = { text, mentions, attachments, annotations, pasted, skillCreation, modelLevel };
  const message = { ...written, userMessageId, mode };
  return { ...draft, ...nothingWritten, outgoing: [...draft.outgoing, message] };
}

/** Puts the outgoing messages back into the draft, before any text typed since. */
export function restoreOutgoing({ outgoing, ...draft }: Draft): Draft {
  const messages = [...outgoing, draft].filter((message) => !isEmptyDraft(message));
  const [first] = messages;
  if (messages.length < 2) return { ...draft, ...first, outgoing: [] };
  return {
    ...draft,
    mode: draft.mode ?? first?.mode,
    modelLevel: draft.modelLevel ?? first?.modelLevel,
    ...joinTexts(messages, '\n\n'),
    attachments: messages.flatMap(({ attachments }) => attachments),
    annotations: messages.flatMap(({ annotations }) => annotations ?? []),
    pasted: messages.flatMap(({ pasted }) => pasted ?? []),
    outgoing: [],
  };
}

type DraftAtom = WritableAtom<Draft, [(before: Draft) => Draft], void>;

const draftAtoms = new Map<string, DraftAtom>();

function nameOf(conversation: string): string {
  return `draft:${conversation}`;
}

/** Returns the atom of a draft, which the main process keeps, and which follows other windows. */
export function draftAtom(owner: string, conversation: string): DraftAtom {
  const key = `${owner}:${conversation}`;
  const known = draftAtoms.get(key);
  if (known) return known;
  const name = nameOf(conversation);
  let latest = peekPrivate(name);
  const changed = atom<Draft | undefined>(undefined);
  changed.onMount = (set) => {
    const follow = (): void => {
      const stored = peekPrivate(name);
      if (stored === latest || !isPrivateStorageOf(owner)) return;
      latest = stored;
      // Each window delivers its own messages.
      set((now) => ({ ...readDraft(conversation), outgoing: now?.outgoing ?? [] }));
    };
    follow();
    return onPrivateChanged(follow);
  };
  const created: DraftAtom = atom(
    (get) => get(changed) ?? restoreOutgoing(readDraft(conversation)),
    (get, set, change) => {
      const before = get(created);
      const next = change(before);
      set(changed, next);
      if (!isPrivateStorageOf(owner)) return;
      storePastedTexts(conversation, before, next);
      latest = isWorthKeeping(next) ? withoutPastedTexts(next) : undefined;
      writePrivate(name, latest, subChatOf(conversation));
    },
  );
  draftAtoms.set(key, created);
  return created;
}

function isWorthKeeping(draft: Draft): boolean {
  const { mode, modelLevel, workplace, outgoing } = draft;
  return Boolean(!isEmptyDraft(draft) || mode || modelLevel || workplace || outgoing.length > 0);
}

// A pasted text can have megabytes. It is stored once, beside the draft, and not again with every key.

type WithAttachments = Pick<Draft, 'attachments'>;

function nameOfPastedText(conversation: string, { id }: Attachment): string {
  return `${nameOf(conversation)}#${id}`;
}

function listPastedTexts({ attachments, outgoing }: Draft): Attachment[] {
  return [attachments, ...outgoing.map((message) => message.attachments)]
    .flat()
    .filter(({ text }) => text !== undefined);
}

function storePastedTexts(conversation: string, before: Draft, next: Draft): void {
  const kept = listPastedTexts(next);
  const removed = listPastedTexts(before).filter(({ id }) => !kept.some((each) => each.id === id));
  for (const each of removed) writePrivate(nameOfPastedText(conversation, each), undefined);
  for (const each of kept) {
    const name = nameOfPastedText(conversation, each);
    if (peekPrivate(name) !== each.text) writePrivate(name, each.text, subChatOf(conversation));
  }
}

function mapAttachments(draft: Draft, change: (attachment: Attachment) => Attachment): Draft {
  const changeAll = <Written extends WithAttachments>(written: Written): Written => ({
    ...written,
    attachments: written.attachments.map(change),
  });
  return { ...changeAll(draft), outgoing: draft.outgoing.map(changeAll) };
}

function withoutPastedTexts(draft: Draft): Draft {
  return mapAttachments(draft, ({ text: _text, ...attachment }) => attachment);
}

function readDraft(conversation: string): Draft {
  const draft = readPrivate(nameOf(conversation), draftSchema) ?? emptyDraft;
  return mapAttachments(draft, (attachment) => {
    // Earlier versions stored the text with the draft.
    if (attachment.path !== undefined || attachment.text !== undefined) return attachment;
    const text = readPrivate(nameOfPastedText(conversation, attachment), z.string()) ?? '';
    return { ...attachment, text };
  });
}

/** The key under which the draft of the next task is stored. */
export const newTaskDraft = 'new';

/** Returns the draft key of a conversation. The main process does not know those that run elsewhere. */
export function draftInTask(chatId: string, subChatId: string, isLocal = true): string {
  return `${chatId}/${subChatId}${isLocal ? '' : '/elsewhere'}`;
}

/** Returns the id of the conversation with which the main process deletes the draft, if there is one. */
export function subChatOf(conversation: string): string | undefined {
  return /^[^:/]+\/([^:/]+)$/.exec(conversation)?.[1];
}

/** Removes the drafts of a permanently deleted task. */
export function forgetDrafts(owner: string, chatId: string): void {
  const inTask = draftInTask(chatId, '');
  forgetPrivate(nameOf(inTask));
  const prefix = `${owner}:${inTask}`;
  for (const key of draftAtoms.keys()) if (key.startsWith(prefix)) draftAtoms.delete(key);
}

export function useDraftAtom(conversation: string): DraftAtom {
  return draftAtom(usePageSession().scope.identityKey, conversation);
}

/** Returns the draft of a conversation, or of a new task, and its setter. */
export function useDraft(conversation: string) {
  return useAtom(useDraftAtom(conversation));
}

/** Returns functions that read and change a draft. Unlike `useDraft`, it does not render again with each key. */
export function useDraftAccess(conversation: string) {
  const store = useStore();
  const target = useDraftAtom(conversation);
  return {
    read: (): Draft => store.get(target),
    change: (change: (before: Draft) => Draft): void => store.set(target, change),
  };
}

/**
 * Returns a function that moves a draft to another conversation, without the message `arrivedId`. It returns whether
 * further messages wait there to be sent. If `waitingIds` is given, only those messages move.
 */
export function useMoveDraft(): (
  from: string,
  to: string,
  arrivedId: string,
  waitingIds?: readonly string[],
) => boolean {
  const store = useStore();
  const { identityKey } = usePageSession().scope;
  return (from, to, arrivedId, waitingIds) => {
    const source = draftAtom(identityKey, from);
    const { mode: _mode, modelLevel: _model, workplace: _place, ...draft } = store.get(source);
    const { outgoing, workbenchId: _workbench, marketingTask: _task, ...written } = draft;
    const others = outgoing.filter(({ userMessageId }) => userMessageId !== arrivedId);
    const isMoving = ({ userMessageId }: Outgoing): boolean =>
      waitingIds?.includes(userMessageId) ?? true;
    const waiting = others.filter(isMoving);
    const moved = waitingIds ? {} : written;
    if (waiting.length > 0 || (!waitingIds && !isEmptyDraft(written))) {
      store.set(draftAtom(identityKey, to), (now) => ({
        ...now,
        ...moved,
        outgoing: [...now.outgoing, ...waiting],
      }));
    }
    // The next task begins with the usual mode, model and workplace, and without a workbench.
    store.set(source, (now) =>
      waitingIds
        ? { ...now, outgoing: others.filter((message) => !isMoving(message)) }
        : emptyDraft,
    );
    return waiting.length > 0;
  };
}
