import { randomUUID } from 'node:crypto';
import { stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { strToU8, zipSync } from 'fflate';
import type * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import {
  type FeedbackPackage,
  type FeedbackPackageRequest,
  type feedbackSubmissionSchema,
  type FeedbackSubmissionResult,
  maxFeedbackScreenshotBytes,
} from '#shared/diagnostics/feedback.ts';
import { type FeedbackPhase, isDeliveryActive } from '#shared/diagnostics/feedback-timeline.ts';
import { feedbackArchiveName } from '#shared/diagnostics/feedback-wire.ts';
import { errorCode } from '#shared/errors.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';
import { BUSINESS_OPERATION_EVENTS } from '#shared/tracking-events/resources.ts';
import { cleanupDiagnosticPackage, collectDiagnosticPackage } from '../archive/archive.ts';
import type { DiagnosticArchiveOptions, DiagnosticArchiveResult } from '../archive/types.ts';
import { getFeedbackSubmissionScope } from '../timeline/account-scope.ts';
import {
  captureChatFeedbackDiagnostics,
  readChatFeedbackWorkDir,
} from '../timeline/chat-context.ts';
import { tryGetFeedbackDiagnosticRecorder } from '../timeline/timelines.ts';
import {
  type FeedbackDiagnostics,
  FeedbackScopeChangedError,
  type FeedbackSubmissionScope,
} from '../timeline/types.ts';
import { describeFeedbackSource, getFeedbackDeliveryService } from './deliveries.ts';
import type { FeedbackSubmissionService } from './submission-service.ts';
import { toFeedbackFailureResult } from './submission.ts';
import { FeedbackAttachmentError } from './types.ts';

/** Windows that were closed by force leave theirs behind. */
const maxPackages = 4;

interface CollectedPackage {
  zipPath: string;
  /** The account whose data it holds. */
  accountScope: string;
}

type SubmissionRequest = z.output<typeof feedbackSubmissionSchema>;

interface Deps {
  getScope: () => FeedbackSubmissionScope;
  diagnostics: () => Pick<FeedbackDiagnostics, 'record'> | undefined;
  deliveries: () => Pick<FeedbackSubmissionService, 'enqueue' | 'waitForDelivery'>;
  collect: (options: DiagnosticArchiveOptions) => Promise<DiagnosticArchiveResult>;
  discard: (zipPath: string) => Promise<void>;
  describeSource: typeof describeFeedbackSource;
}

/** Collects diagnostic packages, which the user can read, and submits feedback with or without one. */
export class FeedbackPackages {
  readonly #deps: Deps;
  readonly #packages = new Map<string, CollectedPackage>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async create(
    request: FeedbackPackageRequest,
    options: Partial<DiagnosticArchiveOptions> = {},
  ): Promise<FeedbackPackage> {
    const { description = '', diagnosticId, conversation } = request;
    const { accountScope } = this.#deps.getScope();
    const context = await this.#step(
      diagnosticId,
      'prepare_workspace',
      async () => conversation && findConversation(conversation),
    );
    const { zipPath, totalFiles, errors } = await this.#step(
      diagnosticId,
      'prepare_diagnostics',
      () => this.#deps.collect({ description, ...context?.options, ...options }),
    );
    try {
      await context?.waitActive();
      this.#assertAccount(accountScope);
      const { size } = await stat(zipPath);
      const packageId = randomUUID();
      this.#packages.set(packageId, { zipPath, accountScope });
      const [oldest] = this.#packages.keys();
      if (oldest && this.#packages.size > maxPackages) await this.discard(oldest);
      return { packageId, fileName: path.basename(zipPath), size, fileCount: totalFiles, errors };
    } catch (error) {
      await this.#deps.discard(zipPath);
      throw error;
    }
  }

  /** Returns the path of the package's archive. */
  getFile(packageId: string): string {
    const found = this.#packages.get(packageId);
    if (!found) throw new FeedbackAttachmentError('The diagnostic package does not exist any more');
    this.#assertAccount(found.accountScope);
    return found.zipPath;
  }

  async discard(packageId: string): Promise<void> {
    const found = this.#packages.get(packageId);
    if (!this.#packages.delete(packageId) || !found) return;
    await this.#deps.discard(found.zipPath);
  }

  /** Saves the feedback on this computer, and waits a moment for its delivery. */
  async submit(
    request: SubmissionRequest,
    requestId: string = randomUUID(),
  ): Promise<FeedbackSubmissionResult> {
    const { diagnosticId, packageId } = request;
    try {
      await this.#step(diagnosticId, 'submit_rpc', () => this.#enqueue(requestId, request));
    } catch (error) {
      return { ...toFeedbackFailureResult(error), ...(diagnosticId && { diagnosticId }) };
    }
    // A package that cannot be deleted goes with the other temporary files at the next start.
    if (packageId) await this.discard(packageId).catch(() => {});
    const ids = { requestId, ...(diagnosticId && { diagnosticId }) };
    try {
      const { state, url } = await this.#deps.deliveries().waitForDelivery(requestId);
      const pending = isDeliveryActive(state);
      return { success: true, pending, ...ids, state, ...(url && { url }) };
    } catch {
      // It is saved, whatever the user has done since.
      return { success: true, pending: true, ...ids, state: 'queued' };
    }
  }

  async #enqueue(requestId: string, request: SubmissionRequest): Promise<void> {
    const { diagnosticId, description, facts, packageId, screenshots, accountKey } = request;
    const scope = await this.#step(diagnosticId, 'prepare_account', async () => {
      this.#assertAccount(accountKey);
      return this.#deps.getScope();
    });
    let isSaved = false;
    await withTemporaryDirectory('nuvikwork-feedback-', async (directory) => {
      const imagePaths = await this.#step(diagnosticId, 'prepare_screenshots', () =>
        writeScreenshots(directory, screenshots),
      );
      const zipPath = packageId
        ? this.getFile(packageId)
        : await writeEmptyPackage(directory, description);
      const trackingContext = { operationId: randomUUID(), startedAt: Date.now() };
      trackingService.track({
        event_type: BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_START,
        operation_id: trackingContext.operationId,
      });
      await this.#deps.deliveries().enqueue({
        ...scope,
        requestId,
        diagnosticId,
        zipPath,
        imagePaths,
        assertContext: () => this.#assertAccount(accountKey),
        trackingContext,
        ...this.#deps.describeSource(requestId, description, JSON.stringify(facts)),
      });
      isSaved = true;
    }).catch((error: unknown) => {
      // Whoever reads that it has failed sends it again.
      if (!isSaved) throw error;
    });
  }

  #assertAccount(accountScope: string): void {
    if (this.#deps.getScope().accountScope !== accountScope) throw new FeedbackScopeChangedError();
  }

  /** Runs a step and adds it to the timeline, which never disturbs it. */
  async #step<Value>(
    diagnosticId: string | undefined,
    phase: FeedbackPhase,
    work: () => Promise<Value>,
  ): Promise<Value> {
    const startedAt = performance.now();
    const note = async (event: string, error?: unknown): Promise<void> => {
      if (diagnosticId === undefined) return;
      const elapsedMs = Math.floor(performance.now() - startedAt);
      await this.#deps
        .diagnostics()
        ?.record(diagnosticId, { phase, event, elapsedMs, ...(error !== undefined && { error }) })
        .catch(() => {});
    };
    await note('started');
    try {
      const value = await work();
      await note('succeeded');
      return value;
    } catch (error) {
      await note('failed', error);
      throw error;
    }
  }
}

type Conversation = NonNullable<FeedbackPackageRequest['conversation']>;

interface ConversationContext {
  options: Partial<DiagnosticArchiveOptions>;
  waitActive: () => Promise<void>;
}

/** Returns undefined while the user has to sign in again, which is often what the feedback is about. */
function findConversation(conversation: Conversation): ConversationContext | undefined {
  try {
    return readConversation(conversation);
  } catch (error) {
    const isForeign = errorCode(error) === 'IDENTITY_OWNER_MISMATCH';
    if (isForeign || !(error instanceof LocalIdentityError)) throw error;
    return undefined;
  }
}

/** Returns the facts about the user's conversation that its package needs. */
function readConversation({ chatId, subChatId }: Conversation): ConversationContext {
  const { snapshot, waitActive } = captureChatFeedbackDiagnostics(chatId);
  const current = snapshot?.conversations.find((other) => other.subChatId === subChatId);
  return {
    options: {
      ...(current?.sessionId && { sessionId: current.sessionId }),
      workDir: readChatFeedbackWorkDir(chatId) ?? undefined,
      // The page names both ids, and the package would hold whatever conversation it names.
      ...(current && { localConversation: { chatId, subChatId } }),
      ...(snapshot && { taskDiagnostics: { ...snapshot } }),
    },
    waitActive,
  };
}

async function writeScreenshots(
  directory: string,
  screenshots: readonly string[],
): Promise<string[]> {
  const files: string[] = [];
  for (const [index, screenshot] of screenshots.entries()) {
    const [, content = ''] = /^data:image\/[a-z]+;base64,(.+)$/s.exec(screenshot) ?? [];
    const bytes = Buffer.from(content, 'base64');
    const extension = readBitmapFormat(bytes)?.extension;
    if (!extension || bytes.length > maxFeedbackScreenshotBytes) {
      throw new FeedbackAttachmentError('A screenshot is no image, or is too large');
    }
    const file = path.join(directory, `${index}.${extension}`);
    await writeFile(file, bytes, { flag: 'wx', mode: 0o600 });
    files.push(file);
  }
  return files;
}

/** The service takes no feedback without an archive. */
async function writeEmptyPackage(directory: string, description: string): Promise<string> {
  const file = path.join(directory, feedbackArchiveName);
  await writeFile(file, zipSync({ 'feedback.txt': strToU8(description) }), { mode: 0o600 });
  return file;
}

const packages = new LazyService(
  () =>
    new FeedbackPackages({
      getScope: getFeedbackSubmissionScope,
      diagnostics: tryGetFeedbackDiagnosticRecorder,
      deliveries: getFeedbackDeliveryService,
      collect: collectDiagnosticPackage,
      discard: cleanupDiagnosticPackage,
      describeSource: describeFeedbackSource,
    }),
);

export const getFeedbackPackages = packages.get;

/** Opens the archive with the user's program, or shows it in its folder if there is none. */
export async function openFeedbackPackage(packageId: string): Promise<void> {
  const file = getFeedbackPackages().getFile(packageId);
  const { app } = getShell();
  await app.openPath(file).catch(() => app.showInFolder(file));
}
