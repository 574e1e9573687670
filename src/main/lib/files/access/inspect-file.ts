import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { hasErrorCode } from '#shared/errors.ts';
import type { FileInspectionRequest } from '#shared/files/file-actions.ts';
import type { ConversationFile, FilePreview } from '#shared/files/file-records.ts';
import type { ArtifactFileNavigationService } from '../navigation/artifact-file-navigation-service.ts';
import { NavigationError } from '../navigation/artifact-file-access.ts';
import type { FileAccessScope } from './file-access-scope.ts';
import { byteLimits, readTextSample } from './text-preview.ts';

interface Deps {
  /** Returns the real path of a file that pages may read. Throws for any other. */
  authorize: (file: ConversationFile) => Promise<string>;
  isSecret: (file: string) => Promise<boolean>;
  navigation: Pick<ArtifactFileNavigationService, 'resolveLocalArtifactOpen'>;
}

type FailureReason = 'environment-unsupported' | 'source-invalid' | 'access-denied' | 'read-failed';

type FileInspection =
  | {
      state: 'ready';
      name: string;
      isDirectory: boolean;
      sizeBytes: number;
      modifiedAtMs: number;
      contentSample?: FilePreview;
    }
  | { state: 'failed'; reason: FailureReason };

/** Reports the facts of a file, with the beginning of its text if that is asked for. */
export class FileInspector {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws a `TypeError` for invalid sample limits. */
  async inspectFile(
    request: FileInspectionRequest,
    scope?: FileAccessScope,
    assertScope?: () => void,
  ): Promise<FileInspection> {
    const { filePath, subChatId = '' } = request;
    assertFileInspectionOptions(request);
    try {
      scope?.assertPath(filePath, 'local-artifact');
      return await readFacts(await this.#deps.authorize({ subChatId, path: filePath }), request);
    } catch (error) {
      scope?.assertCurrent();
      const reason = toFailureReason(error);
      const document =
        reason === 'access-denied' && (await this.localTextDocument(request, scope, assertScope));
      if (!document) return { state: 'failed', reason };
      const facts = await readFacts(document.filePath, request);
      await document.assertCurrent();
      return facts;
    }
  }

  /** Returns a file outside the conversation's folders that the user may open all the same. */
  async localTextDocument(
    { subChatId, filePath }: FileInspectionRequest,
    scope?: FileAccessScope,
    assertScope?: () => void,
  ): Promise<{ filePath: string; assertCurrent: () => Promise<void> } | undefined> {
    if (!subChatId || !assertScope) return undefined;
    const { navigation, isSecret } = this.#deps;
    const resolve = async () => {
      assertScope();
      const request = { subChatId, filePath };
      const result = await navigation.resolveLocalArtifactOpen(request, scope?.assertPath);
      assertScope();
      return result;
    };
    const first = await resolve();
    if (!first.success || !first.outsideAllowedRoots) return undefined;
    if (await isSecret(await realpath(first.filePath))) return undefined;
    return {
      filePath: first.filePath,
      async assertCurrent() {
        const now = await resolve();
        if (!now.success || now.filePath !== first.filePath) {
          throw new Error('Local text document changed');
        }
      },
    };
  }
}

function assertFileInspectionOptions(options: FileInspectionRequest): void {
  const { contentSampleByteLimit: limit = 1, contentSampleMaxFileBytes: maxSize = 0 } = options;
  if (!Number.isSafeInteger(limit) || limit < 1 || limit > byteLimits.card) {
    throw new TypeError('Invalid contentSampleByteLimit');
  }
  if (!Number.isSafeInteger(maxSize) || maxSize < 0) {
    throw new TypeError('Invalid contentSampleMaxFileBytes');
  }
}

async function readFacts(file: string, options: FileInspectionRequest): Promise<FileInspection> {
  const { contentSampleByteLimit: limit, contentSampleMaxFileBytes = Infinity } = options;
  const stats = await stat(file);
  const isSampled = limit !== undefined && stats.size <= contentSampleMaxFileBytes;
  return {
    state: 'ready',
    name: path.basename(file),
    isDirectory: stats.isDirectory(),
    sizeBytes: stats.size,
    modifiedAtMs: stats.mtimeMs,
    ...(isSampled && { contentSample: await readTextSample(file, limit) }),
  };
}

function toFailureReason(error: unknown): FailureReason {
  if (error instanceof NavigationError) {
    return error.reason === 'not-supported' ? 'environment-unsupported' : error.reason;
  }
  const isRefusal = hasErrorCode(error, 'FILE_ACCESS_DENIED', 'IDENTITY_OWNER_MISMATCH');
  return isRefusal ? 'access-denied' : 'read-failed';
}
