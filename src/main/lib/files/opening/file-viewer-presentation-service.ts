import { randomUUID } from 'node:crypto';
import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';
import type { FileOpenBindingService } from './file-open-binding-service.ts';
import {
  assertSourceCurrent,
  FileOpenResourceError,
  type ChatSource,
  type CloudSource,
  type FileOpenScope,
  type FileOpenSource,
} from './file-open-source.ts';

/** What a page is given in order to mount a viewer. */
type Presentation = Omit<FileOpenScope, 'windowId'> & {
  name: string;
  sizeBytes: number;
  cloud?: CloudSource['cloud'];
};

interface PresentationRecord {
  scope: FileOpenScope;
  presentation: Presentation;
  candidate: AppViewerCandidate;
  source: FileOpenSource | CloudSource;
  authorization?: ReturnType<FileOpenBindingService['createAuthorizationRecord']>;
}

interface LocalRequest {
  candidate: AppViewerCandidate;
  filePath: string;
}

interface Options<Source> {
  source: Source;
  /** The size limit that the viewer declares. */
  maxBytes?: number;
}

type CheckResult = { success: true } | { success: false; reason: string };

interface Deps {
  bindings: FileOpenBindingService;
  /** Returns whether the application platform is admitted. */
  enabled: () => boolean;
  isWindowCurrent: (windowId: number) => boolean;
  /** Throws if the viewer is no longer installed at that revision. */
  requireCandidate: (candidate: AppViewerCandidate) => void;
  source: (
    subChatId: string,
  ) => Pick<ChatSource, 'chatId' | 'subChatId' | 'executionEnv'> | undefined;
  startCandidate: (candidate: AppViewerCandidate) => Promise<CheckResult>;
}

/** Tracks which files are presented in the viewers of applications, and checks beforehand that one can be. */
export class FileViewerPresentationService {
  readonly #deps: Deps;
  readonly #records = new Map<string, PresentationRecord>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers the presentation of a local file. Throws `FILE_TOO_LARGE` above the viewer's limit. */
  async createArtifact(
    windowId: number,
    { candidate, filePath }: LocalRequest,
    { source, maxBytes }: Options<FileOpenSource>,
  ): Promise<Presentation> {
    const { bindings } = this.#deps;
    const scope = createScope(windowId, candidate);
    const authorization = bindings.createAuthorizationRecord({ filePath, source, scope });
    const record = { scope, candidate, source, authorization };
    const { metadata } = await bindings.inspectMetadata(authorization, () =>
      this.#assertCurrent(record),
    );
    return this.#register(record, { name: metadata.name, sizeBytes: metadata.sizeBytes }, maxBytes);
  }

  /** Returns the binding through which the viewer's tool reads a presented local file. */
  async toolResource(presentation: Presentation) {
    const { authorization } = this.assert(presentation);
    if (!authorization)
      throw new FileOpenResourceError('NOT_SUPPORTED', 'A cloud file has no local resource');
    return this.#deps.bindings.bind(authorization, () => void this.assert(presentation));
  }

  /** Returns the presentation's record. If the presentation is stale, it ends the operation and throws. */
  assert(presentation: Presentation, windowId?: number): PresentationRecord {
    const record = this.#records.get(presentation.operationId);
    const isOtherWindow = windowId !== undefined && windowId !== record?.scope.windowId;
    if (!record || isOtherWindow || !isSamePresentation(record.presentation, presentation)) {
      throw new Error('File viewer presentation is unavailable');
    }
    try {
      this.#assertCurrent(record);
      return record;
    } catch (error) {
      this.releaseOperation(presentation.operationId);
      throw error;
    }
  }

  release(presentation: Presentation): void {
    this.releaseOperation(presentation.operationId);
  }

  /** Forgets the presentation and releases its bindings. */
  releaseOperation(operationId: string): void {
    this.#records.get(operationId)?.authorization?.controller.abort();
    this.#records.delete(operationId);
  }

  #register(
    record: Omit<PresentationRecord, 'presentation'>,
    file: Pick<Presentation, 'name' | 'sizeBytes' | 'cloud'>,
    maxBytes = Infinity,
  ): Presentation {
    if (file.sizeBytes > maxBytes) {
      throw new FileOpenResourceError('FILE_TOO_LARGE', 'The file exceeds the limit of the viewer');
    }
    const { windowId: _, ...scope } = record.scope;
    const presentation = { ...scope, ...file };
    this.#records.set(scope.operationId, {
      ...record,
      presentation: structuredClone(presentation),
    });
    return presentation;
  }

  #assertCurrent({ scope, candidate, source }: Omit<PresentationRecord, 'presentation'>): void {
    const deps = this.#deps;
    if (!deps.enabled() || !deps.isWindowCurrent(scope.windowId)) throw staleSource();
    deps.requireCandidate(candidate);
    assertSourceCurrent(source);
    if (!('subChatId' in source)) return;
    const current = deps.source(source.subChatId);
    const keys = ['chatId', 'subChatId', 'executionEnv'] as const;
    if (keys.some((key) => current?.[key] !== source[key])) throw staleSource();
  }
}

function createScope(windowId: number, candidate: AppViewerCandidate): FileOpenScope {
  const { appId, installationId, packageRevision } = candidate;
  const [operationId, presentationGeneration] = [randomUUID(), randomUUID()];
  return { operationId, presentationGeneration, appId, installationId, packageRevision, windowId };
}

function isSamePresentation({ cloud, ...stored }: Presentation, given: Presentation): boolean {
  const keys = Object.keys(stored) as (keyof typeof stored)[];
  return (
    JSON.stringify(cloud) === JSON.stringify(given.cloud) &&
    keys.every((key) => stored[key] === given[key])
  );
}

function staleSource(): Error {
  return new Error('File viewer source is stale');
}
