import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { createIdentityEncryptionProvider } from '#main/auth/credential/identity-safe-storage.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { createTestSecrets, signInTestAccount } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { FeedbackFailure, FeedbackSubmissionScope } from '../../timeline/types.ts';
import { FeedbackPendingStore } from '../pending-store.ts';
import type { FeedbackOperationResult } from '../feedback-records.ts';
import { FeedbackSubmissionService } from '../submission-service.ts';
import type { FeedbackSubmission } from '../submission.ts';
import { FeedbackSubmissionFiles } from '../task-files.ts';
import { FeedbackNetworkTransport } from '../transport.ts';

/** A computer with its feedback, whose application can start anew, and the local back end. */
export async function createFeedbackComputer() {
  const directory = temporaryDirectory();
  const { backend, manager: accounts } = await signInTestAccount();
  const userId = accounts.getUser()!.id;
  const scope: FeedbackSubmissionScope = {
    accountScope: 'alex',
    endpoint: serviceOrigins.api,
    allowAnonymousDelivery: true,
  };
  const clock = { offsetMs: 0 };
  const results: FeedbackOperationResult[] = [];
  const failures: FeedbackFailure[] = [];
  const steps: string[] = [];
  const safeStorage = createIdentityEncryptionProvider(() => createTestSecrets(directory));
  const store = new FeedbackPendingStore({
    userDataPath: directory,
    safeStorage,
    isRelease: true,
    log,
  });
  const files = new FeedbackSubmissionFiles(directory, directory);
  const diagnostics = {
    start: async () => ({ diagnosticId: 'timeline' }),
    record: async (_id: string, { phase, event }: { phase: string; event: string }) =>
      void steps.push(`${phase} ${event}`),
    updateState: async () => {},
    fail: async (_id: string, failure: FeedbackFailure) => void failures.push(failure),
  };

  return {
    backend,
    clock,
    directory,
    failures,
    files,
    results,
    safeStorage,
    scope,
    steps,
    store,
    /** Starts the application's deliveries. The earlier ones end as in a crash, except that they notice it. */
    start(fetch = backend.fetch as NetworkFetch, delayMs = 1): FeedbackSubmissionService {
      const service = new FeedbackSubmissionService({
        diagnostics: () => diagnostics as never,
        store,
        files,
        getScope: () => ({ ...scope }),
        getAccountScope: () => scope.accountScope,
        transport: (record, assertCurrent, signal) =>
          new FeedbackNetworkTransport({
            record,
            anonymous: record.accountScope === 'anonymous',
            assertCurrent,
            signal,
            fetch,
            accounts,
          }),
        onError() {},
        onOperationResult: (_context, result) => results.push(result),
        now: () => Date.now() + clock.offsetMs,
        delay: () => delayMs,
      });
      onTestFinished(() => service.dispose());
      return service;
    },
    /** Returns a submission whose files lie in the temporary directory. */
    write(content: string | Uint8Array = 'archive', images: readonly string[] = []) {
      const folder = temporaryDirectory();
      const zipPath = path.join(folder, 'package.zip');
      writeFileSync(zipPath, content);
      const imagePaths = images.map((extension, index) => {
        const file = path.join(folder, `${index}.${extension}`);
        writeFileSync(file, `image ${index}`);
        return file;
      });
      const requestId = randomUUID();
      const initiate = {
        request_id: requestId,
        file_name: 'diagnose.zip',
        file_size: 0,
        file_sha256: '',
        description: 'The <b>list</b> is empty',
        extra: '{}',
        ide_type: 'dovri_work',
        ide_version: '1.2.3',
        plugin_version: '1.2.3',
        user_id: userId,
      };
      const trackingContext = { operationId: 'one', startedAt: 0 };
      const submission: FeedbackSubmission = {
        ...scope,
        requestId,
        zipPath,
        imagePaths,
        chain: 'direct',
        initiate,
        trackingContext,
      };
      return submission;
    },
    /** Returns the folders of feedback whose files are still on this computer. */
    listTasks(): string[] {
      const folder = path.join(directory, 'feedback-submissions', 'tasks');
      return existsSync(folder) ? readdirSync(folder) : [];
    },
  };
}
