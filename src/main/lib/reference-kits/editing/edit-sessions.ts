import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES, type ReferenceKitRepository } from '../types.ts';
import { captureDirectoryChain } from './directory-chain.ts';
import { createDraftDirectory, removeAbandonedDrafts, removeDraft } from './drafts.ts';
import {
  projectEditDocument,
  type ReferenceKitEditDocument,
  referenceKitEditMetadataSchema,
} from './edit-document.ts';
import { ReferenceKitEditError } from './errors.ts';
import { copyKitAssets, digestAssets, type KitState, writeEditBack } from './write-back.ts';

export const REFERENCE_KIT_EDIT_HANDLE_TTL_MS = 24 * 60 * 60 * 1000;
export const REFERENCE_KIT_EDIT_MAX_HANDLES = 20;

const metadataFile = 'kit.json';
const markdownFile = 'kit.md';

export type KitEnvironment = 'local' | 'vm' | 'vzx';

/** The tool call that an edit belongs to. */
export interface EditCaller {
  chatId: string;
  subChatId: string;
  signal: AbortSignal;
}

export interface EditContext {
  executionEnv: KitEnvironment;
  /** The folder in which the agent works. */
  workspace: string;
  identityScope: LocalIdentityScope;
  /** Throws once the identity is no longer active. */
  assertActive: () => void;
}

interface Deps {
  now: () => number;
  isEcommerceTask: (caller: EditCaller) => boolean;
  resolveContext: (
    caller: EditCaller,
    environment: KitEnvironment,
  ) => Promise<EditContext> | EditContext;
  getRepository: () => ReferenceKitRepository;
}

interface EditSession {
  createdAt: number;
  /** True while an operation on the edit runs. */
  pending: boolean;
  /** Set once the edit has finished, so that a repeated call learns what became of it. */
  result?: FinishedEdit;
  identityScope: LocalIdentityScope;
  name: string;
  /** The state of the kit that was copied. */
  base: KitState;
  directory: string;
  verifyDirectory: () => Promise<void>;
  /** The digests of the kit's files. */
  files: ReadonlyMap<string, string>;
  /** Those of the draft's files when the user was last asked. */
  shownFiles?: ReadonlyMap<string, string>;
}

/** What the user approves. */
type ShownDraft = ReferenceKitEditDocument & { changed_files?: string[] };

export interface FinishedEdit {
  name: string;
  name_display: string;
  revision: number;
}

export interface OpenedEdit {
  editId: string;
  /** The folder with the draft. */
  directory: string;
  metadataFile: string;
  markdownFile: string;
  assets: string[];
}

/** Holds the drafts of kits that agents are changing. A draft lies in the folder of the agent's task. */
export class ReferenceKitEditSessions {
  readonly #deps: Deps;
  readonly sessions = new Map<string, EditSession>();
  /** Counts the drafts that are being prepared. */
  opening = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns where the caller works. Throws "denied" unless its task may change kits. */
  async context(caller: EditCaller, environment: string | undefined): Promise<EditContext> {
    const { isEcommerceTask, resolveContext } = this.#deps;
    if (!isEcommerceTask(caller) || caller.signal.aborted || !isKitEnvironment(environment)) {
      throw editDenied();
    }
    const context = await resolveContext(caller, environment);
    if (!isKitEnvironment(context.executionEnv) || !path.isAbsolute(context.workspace)) {
      throw editDenied();
    }
    context.assertActive();
    if (caller.signal.aborted) throw editDenied();
    return context;
  }

  /** Copies a kit into the folder of the task, where the agent changes it like any other file. */
  async beginEdit(
    { name }: { name: string },
    caller: EditCaller,
    environment: string | undefined,
  ): Promise<OpenedEdit> {
    const context = await this.context(caller, environment);
    this.expireHandles(context.identityScope);
    this.#makeRoom();
    this.opening += 1;
    try {
      return await this.#prepareWorkCopy(name, caller, context);
    } finally {
      this.opening -= 1;
    }
  }

  /** Returns what the kit would say if the edit finished now. */
  async readDraft(
    editId: string,
    caller: EditCaller,
    environment: string | undefined,
  ): Promise<ShownDraft> {
    const session = this.#find(editId, await this.context(caller, environment));
    const { directory, files, verifyDirectory } = session;
    await verifyDirectory();
    const document = await readDraft(directory);
    const shown = await digestAssets(directory);
    session.shownFiles = shown;
    const changed = [...new Set([...files.keys(), ...shown.keys()])]
      .filter((file) => files.get(file) !== shown.get(file))
      .map((file) => (shown.has(file) ? file : `${file} (removed)`));
    return changed.length > 0 ? { ...document, changed_files: changed } : document;
  }

  /**
   * Replaces the kit by its draft, which has to say what the user has `approved`. After a mistake in the draft, the agent can
   * correct it and finish again.
   */
  async finishEdit(
    editId: string,
    caller: EditCaller,
    environment: string | undefined,
    approved?: object,
  ): Promise<FinishedEdit> {
    const context = await this.context(caller, environment);
    const session = this.#find(editId, context);
    if (session.result) return session.result;
    return this.#runOn(session, async () => {
      const check = (): void => {
        caller.signal.throwIfAborted();
        context.assertActive();
      };
      await session.verifyDirectory();
      const { name, base, directory } = session;
      const document = await readDraft(directory);
      const { changed_files: _changed, ...seen } = { ...approved } as Partial<ShownDraft>;
      const isSeen =
        isDeepStrictEqual(document, seen) &&
        isDeepStrictEqual(await digestAssets(directory), session.shownFiles);
      if (approved && !isSeen) {
        const message = 'The draft has changed since the user has seen it. Finish the edit again.';
        throw new ReferenceKitEditError('conflict', { message });
      }
      const draft = { editId, name, base, directory, document };
      const repository = this.#deps.getRepository();
      const { frontmatter } = await writeEditBack(repository, draft, { check });
      session.result = {
        name,
        name_display: document.name_display,
        revision: frontmatter.revision,
      };
      repository.announceChange();
      await removeDraft(repository.root, editId);
      return session.result;
    });
  }

  /** Removes a draft and leaves the kit as it is. */
  async cancelEdit(
    editId: string,
    caller: EditCaller,
    environment: string | undefined,
  ): Promise<void> {
    const session = this.#find(editId, await this.context(caller, environment));
    await this.#runOn(session, () => removeDraft(this.#deps.getRepository().root, editId));
    this.sessions.delete(editId);
  }

  /** Forgets edits that are a day old and, if a scope is given, those of other identities. */
  expireHandles(identityScope?: LocalIdentityScope): void {
    for (const [editId, session] of this.sessions) {
      const isOld = this.#deps.now() - session.createdAt >= REFERENCE_KIT_EDIT_HANDLE_TTL_MS;
      const isForeign =
        identityScope !== undefined && !isSameIdentityScope(session.identityScope, identityScope);
      if (!session.pending && (isOld || isForeign)) this.sessions.delete(editId);
    }
  }

  #isOpen(editId: string): boolean {
    const session = this.sessions.get(editId);
    return session !== undefined && (session.pending || !session.result);
  }

  #makeRoom(): void {
    const isFull = (): boolean =>
      this.sessions.size + this.opening >= REFERENCE_KIT_EDIT_MAX_HANDLES;
    for (const [editId, { result, pending }] of this.sessions) {
      if (!isFull()) return;
      if (result && !pending) this.sessions.delete(editId);
    }
    if (!isFull()) return;
    throw new ReferenceKitEditError('save_failed', {
      field: 'editId',
      message: 'Too many active edits; edit handles expire after 24 hours.',
    });
  }

  async #prepareWorkCopy(
    name: string,
    { signal }: EditCaller,
    { workspace, identityScope, assertActive }: EditContext,
  ): Promise<OpenedEdit> {
    const editId = randomUUID();
    const repository = this.#deps.getRepository();
    const { root } = repository;
    const check = (): void => {
      signal.throwIfAborted();
      assertActive();
    };
    return repository.withEditSource(
      name,
      async (kit) => {
        const { markdown, ...metadata } = projectEditDocument(kit.doc);
        await removeAbandonedDrafts(root, (id) => this.#isOpen(id));
        check();
        try {
          const directory = await createDraftDirectory(root, editId, workspace);
          const verifyDirectory = await captureDirectoryChain(directory);
          await verifyDirectory();
          await mkdir(path.join(directory, 'assets'));
          const assets = await copyKitAssets(kit, directory, check);
          const json = `${JSON.stringify(metadata, null, 2)}\n`;
          await writeFile(path.join(directory, metadataFile), json, { flag: 'wx' });
          await writeFile(path.join(directory, markdownFile), markdown, { flag: 'wx' });
          await verifyDirectory();
          check();
          this.sessions.set(editId, {
            createdAt: this.#deps.now(),
            pending: false,
            identityScope,
            name,
            base: kit.doc.frontmatter,
            directory,
            verifyDirectory,
            files: await digestAssets(directory),
          });
          return { editId, directory, metadataFile, markdownFile, assets };
        } catch (error) {
          await removeDraft(root, editId);
          throw error;
        }
      },
      () => new ReferenceKitEditError('not_found', { message: 'There is no kit of this name.' }),
    );
  }

  #find(editId: string, { identityScope }: EditContext): EditSession {
    this.expireHandles(identityScope);
    const session = this.sessions.get(editId);
    if (session) return session;
    const message = 'This edit does not exist or is over. Begin a new one.';
    throw new ReferenceKitEditError('not_found', { field: 'editId', message });
  }

  async #runOn<Result>(session: EditSession, work: () => Promise<Result>): Promise<Result> {
    if (session.pending) {
      const message = 'Another operation on this edit is still running.';
      throw new ReferenceKitEditError('conflict', { field: 'editId', message });
    }
    session.pending = true;
    try {
      return await work();
    } finally {
      session.pending = false;
    }
  }
}

export function isKitEnvironment(environment: string | undefined): environment is KitEnvironment {
  return environment === 'local' || environment === 'vm' || environment === 'vzx';
}

function editDenied(): ReferenceKitEditError {
  const message = 'Kits can be changed only in a running task of the e-commerce edition.';
  return new ReferenceKitEditError('denied', { message });
}

async function readDraft(directory: string) {
  const refuse = (field: string, message: string, cause?: unknown): never => {
    throw new ReferenceKitEditError('invalid_input', { field, message, cause });
  };
  const read = async (file: string): Promise<string> => {
    const bytes = await readContainedFile(
      directory,
      file,
      REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
    ).catch((error: unknown) =>
      refuse(file, `${file} cannot be read: ${errorMessage(error)}`, error),
    );
    return bytes.toString();
  };
  const metadata = parseJson(await read(metadataFile));
  if (!isRecord(metadata)) refuse(metadataFile, `${metadataFile} is not valid JSON.`);
  const markdown = await read(markdownFile);
  const parsed = referenceKitEditMetadataSchema.safeParse({ ...(metadata as object), markdown });
  if (parsed.success) return parsed.data;
  throw new ReferenceKitEditError('invalid_input', {
    field: parsed.error.issues[0]?.path.join('.'),
    message: `${metadataFile}: ${z.prettifyError(parsed.error)}`,
  });
}
