import type { Dispose } from '#shared/async/disposable.ts';
import type { Attachment, Draft } from '../composer/draft.ts';
import type { ViewDrafts } from '../composer/view-references.ts';
import { AppViewError, viewError } from './errors.ts';
import { textOf, validateReferenceContent } from './input-content.ts';
import {
  digestStandardAppBinding,
  type InputMaterialPage,
  type ViewBinding,
  type ViewContext,
} from './view-binding.ts';

interface DraftScope {
  readonly chatId: string;
  readonly subChatId: string;
}

export interface DraftSession {
  /** The name of the draft. */
  readonly sessionKey: string;
  readonly scope: DraftScope;
}

/** Knows the composer draft of each view. */
export class StandardAppDraftSessions {
  readonly #sessions = new Map<string, DraftSession>();

  register({ documentId }: Pick<ViewBinding, 'documentId'>, session: DraftSession): Dispose {
    // A copy makes each registration recognisable.
    const entry = { ...session };
    this.#sessions.set(documentId, entry);
    return () => {
      if (this.#sessions.get(documentId) === entry) this.#sessions.delete(documentId);
    };
  }

  get({ documentId }: ViewBinding): DraftSession | undefined {
    return this.#sessions.get(documentId);
  }

  move(previous: ViewBinding, next: ViewBinding, session = this.get(previous)): void {
    this.#sessions.delete(previous.documentId);
    if (session) this.#sessions.set(next.documentId, { ...session });
  }
}

/** Ties a request of a view to the draft that it may change. */
export interface DraftLease {
  readonly sessionKey: string;
  readonly draftScope: DraftScope;
  readonly chatId: string;
  readonly subChatId: string | undefined;
  readonly appId: string;
  readonly origin: string;
  readonly viewId: string;
  readonly documentId: string;
  readonly materialViewKey: string | undefined;
  readonly maxSnapshotBytes: number | undefined;
  readonly pageId?: string;
  readonly pageGeneration?: number;
}

interface MaterialDeps {
  readonly drafts: ViewDrafts;
  readonly sessions: StandardAppDraftSessions;
  /** Returns the limit for annotations that both ends have agreed on. */
  readonly annotationBudget?: () => { annotationMessageBytes?: number };
  readonly findPage?: (materialViewKey: string) => InputMaterialPage | undefined;
  /** Shows the place in the view from which a reference comes. */
  readonly showSource?: (id: string) => void;
}

export interface ReferencesSnapshot {
  readonly revision: number;
  readonly items: readonly {
    readonly id: string;
    readonly version: number;
    readonly name: string;
  }[];
}

/** The references that a view keeps in the composer: named texts, which the next message takes along. */
export class ViewReferences {
  readonly #deps: MaterialDeps;
  /** The registration from which a lease was made. */
  readonly #entries = new WeakMap<DraftLease, DraftSession>();
  readonly showSource: MaterialDeps['showSource'];

  constructor(deps: MaterialDeps) {
    this.#deps = deps;
    this.showSource = deps.showSource;
  }

  draftLease(context: ViewContext): DraftLease {
    context.assertCurrent();
    const { binding } = context;
    const { chatId, subChatId } = binding;
    const entry = this.#deps.sessions.get(binding);
    const isOwn =
      chatId !== undefined &&
      entry?.scope.chatId === chatId &&
      entry.scope.subChatId === (subChatId ?? chatId);
    if (!isOwn) throw viewError('INPUT_UNAVAILABLE', 'The bound draft is unavailable');
    const { appId, viewId, documentId, materialViewKey, origin = appId } = binding;
    const page =
      context.inputMaterialPage ?? (materialViewKey && this.#deps.findPage?.(materialViewKey));
    const lease: DraftLease = {
      sessionKey: entry.sessionKey,
      draftScope: entry.scope,
      chatId,
      subChatId,
      appId,
      origin,
      viewId,
      documentId,
      materialViewKey,
      maxSnapshotBytes: this.#deps.annotationBudget?.().annotationMessageBytes,
      ...(page && { pageId: page.pageId, pageGeneration: page.pageGeneration }),
    };
    this.#entries.set(lease, entry);
    return lease;
  }

  /** Throws if the request has ended or its conversation has another draft now. */
  assertDraftLease(context: ViewContext, lease: DraftLease): void {
    context.assertCurrent();
    if (this.#deps.sessions.get(context.binding) !== this.#entries.get(lease)) {
      throw viewError('TARGET_INVALID', 'Standard App draft lease changed');
    }
    const { draftScope, sessionKey } = this.draftLease(context);
    if (sessionKey !== lease.sessionKey || !isSameScope(draftScope, lease.draftScope)) {
      throw viewError('TARGET_INVALID', 'Standard App draft owner changed');
    }
  }

  async snapshot(context: ViewContext): Promise<ReferencesSnapshot> {
    const { lease, sourceKey } = await this.#prepare(context);
    return snapshotOf(this.#deps.drafts.read(lease.sessionKey), sourceKey);
  }

  /** Adds a reference, or replaces the version of it that the view names. */
  async update(input: unknown, context: ViewContext): Promise<ReferencesSnapshot> {
    const content = validateReferenceContent(input);
    const { id, name, expectedVersion } = content._meta['nuvikwork/reference'];
    return this.#change(context, (draft, sourceKey) => {
      const isNew = expectedVersion === undefined;
      if (isNew && findReference(draft, sourceKey, id)) throw versionConflict();
      const known = isNew ? undefined : requireReference(draft, sourceKey, id, expectedVersion);
      const key = known?.standardAttachment!.reference.key ?? crypto.randomUUID();
      const text = textOf(content);
      const attachment: Attachment = {
        id: known?.id ?? crypto.randomUUID(),
        name,
        mediaType: 'text/plain',
        size: text.length,
        text,
        standardAttachment: {
          sourceKey,
          reference: { id, version: (expectedVersion ?? 0) + 1, key },
        },
      };
      const attachments = known
        ? draft.attachments.map((each) => (each === known ? attachment : each))
        : [...draft.attachments, attachment];
      const source = draft.references?.[sourceKey] ?? { revision: 0, creations: {} };
      const creations = { ...source.creations, [key]: { state: 'created' as const } };
      const references = { ...draft.references, [sourceKey]: { ...source, creations } };
      return { ...draft, attachments, references };
    });
  }

  async remove(
    { id, expectedVersion }: { id: string; expectedVersion: number },
    context: ViewContext,
  ): Promise<ReferencesSnapshot> {
    return this.#change(context, (draft, sourceKey) => {
      const removed = requireReference(draft, sourceKey, id, expectedVersion);
      const { key } = removed.standardAttachment!.reference;
      const source = draft.references?.[sourceKey];
      if (!source?.creations[key]) {
        throw new AppViewError('STORAGE_CORRUPTED', 'Reference ledger is missing');
      }
      const next = {
        revision: source.revision + 1,
        creations: { ...source.creations, [key]: { state: 'removed' as const } },
      };
      return {
        ...draft,
        attachments: draft.attachments.filter((each) => each !== removed),
        references: { ...draft.references, [sourceKey]: next },
      };
    });
  }

  /** Calls back when the view's references have changed, also when the user has removed one or sent them. */
  async subscribe(listener: () => void, context: ViewContext): Promise<Dispose> {
    const { lease, sourceKey } = await this.#prepare(context);
    const read = (): string =>
      JSON.stringify(snapshotOf(this.#deps.drafts.read(lease.sessionKey), sourceKey));
    let latest = read();
    return this.#deps.drafts.subscribe(lease.sessionKey, () => {
      const next = read();
      if (next === latest) return;
      latest = next;
      listener();
    });
  }

  /** Lets the user open the view's references in the view. */
  async bindSource(context: ViewContext, activate: (id: string) => void): Promise<Dispose> {
    const { lease, sourceKey } = await this.#prepare(context);
    return this.#deps.drafts.bindSource(sourceKey, (id) => {
      this.assertDraftLease(context, lease);
      this.showSource?.(id);
      activate(id);
    });
  }

  async #prepare(context: ViewContext): Promise<{ lease: DraftLease; sourceKey: string }> {
    const lease = this.draftLease(context);
    const sourceKey = await sourceKeyOf(context.binding);
    this.assertDraftLease(context, lease);
    return { lease, sourceKey };
  }

  async #change(
    context: ViewContext,
    change: (draft: Draft, sourceKey: string) => Draft,
  ): Promise<ReferencesSnapshot> {
    const { drafts } = this.#deps;
    const { lease, sourceKey } = await this.#prepare(context);
    drafts.change(lease.sessionKey, (draft) => change(draft, sourceKey));
    return snapshotOf(drafts.read(lease.sessionKey), sourceKey);
  }
}

/** The key outlasts the document, so that a view finds its references again after a reload. */
function sourceKeyOf({ documentId: _document, ...binding }: ViewBinding): Promise<string> {
  return digestStandardAppBinding('references', binding);
}

function findReference(draft: Draft, sourceKey: string, id: string): Attachment | undefined {
  return draft.attachments.find(
    ({ standardAttachment }) =>
      standardAttachment?.sourceKey === sourceKey && standardAttachment.reference.id === id,
  );
}

function requireReference(
  draft: Draft,
  sourceKey: string,
  id: unknown,
  expectedVersion: unknown,
): Attachment {
  const isValid =
    typeof id === 'string' &&
    id !== '' &&
    Number.isSafeInteger(expectedVersion) &&
    (expectedVersion as number) > 0;
  if (!isValid) throw new AppViewError('INVALID_INPUT', 'Invalid reference identity or version');
  const found = findReference(draft, sourceKey, id);
  if (!found) {
    throw new AppViewError('NOT_FOUND', 'Reference is not available for this source');
  }
  if (found.standardAttachment?.reference.version !== expectedVersion) throw versionConflict();
  return found;
}

const versionConflict = (): AppViewError =>
  new AppViewError('VERSION_CONFLICT', 'Reference version changed');

function snapshotOf(draft: Draft, sourceKey: string): ReferencesSnapshot {
  const items = draft.attachments.flatMap(({ name, standardAttachment }) => {
    if (standardAttachment?.sourceKey !== sourceKey) return [];
    const { id, version } = standardAttachment.reference;
    return [{ id, version, name }];
  });
  return { revision: draft.references?.[sourceKey]?.revision ?? 0, items };
}

const isSameScope = (a: DraftScope, b: DraftScope): boolean =>
  a.chatId === b.chatId && a.subChatId === b.subChatId;

interface Migration {
  readonly previous: ViewBinding;
  readonly next: ViewBinding;
  readonly isCurrent: () => boolean;
  /** The draft beside which the view stands now. */
  readonly draft?: DraftSession;
}

/** Lets a view's material follow it to the draft of another conversation. */
export async function migrateStandardAppMaterial(
  { drafts, sessions }: Pick<MaterialDeps, 'drafts' | 'sessions'>,
  { previous, next, isCurrent, draft }: Migration,
): Promise<void> {
  const before = sessions.get(previous);
  sessions.move(previous, next, draft);
  const isMoved =
    before &&
    draft &&
    (before.sessionKey !== draft.sessionKey || !isSameScope(before.scope, draft.scope));
  if (!isMoved || !previous.chatId || !next.chatId) return;
  const assertCurrent = (): void => {
    if (!isCurrent()) throw new Error('Standard App migration is no longer current');
  };
  assertCurrent();
  const [from, to] = await Promise.all([sourceKeyOf(previous), sourceKeyOf(next)]);
  assertCurrent();
  const source = drafts.read(before.sessionKey);
  const isOwn = ({ standardAttachment }: Attachment): boolean =>
    standardAttachment?.sourceKey === from;
  const moved = source.attachments.filter(isOwn).map((attachment) => ({
    ...attachment,
    // The text is stored under this id with its draft.
    id: crypto.randomUUID(),
    standardAttachment: { ...attachment.standardAttachment!, sourceKey: to },
  }));
  const { [from]: ledger, ...others } = source.references ?? {};
  if (!ledger) return;
  drafts.change(draft.sessionKey, (now) => {
    const known = now.references?.[to];
    const merged = {
      revision: Math.max(known?.revision ?? 0, ledger.revision),
      creations: { ...known?.creations, ...ledger.creations },
    };
    const isMovedId = ({ standardAttachment }: Attachment): boolean =>
      moved.some(
        (each) =>
          each.standardAttachment.sourceKey === standardAttachment?.sourceKey &&
          each.standardAttachment.reference.id === standardAttachment.reference.id,
      );
    return {
      ...now,
      attachments: [...now.attachments.filter((each) => !isMovedId(each)), ...moved],
      references: { ...now.references, [to]: merged },
    };
  });
  assertCurrent();
  drafts.change(before.sessionKey, (now) => ({
    ...now,
    attachments: now.attachments.filter((each) => !isOwn(each)),
    references: others,
  }));
}
