import { readFile, stat } from 'node:fs/promises';
import type { ReadResourceResult } from '@modelcontextprotocol/client';
import {
  FileOpenResourceError,
  type FileOpenScope,
  type FileOpenSource,
} from '#main/lib/files/opening/file-open-source.ts';
import { FileViewerPresentationService } from '#main/lib/files/opening/file-viewer-presentation-service.ts';
import type { ViewedFile } from '#main/lib/mcp/apps/frame-routes.ts';
import type { FileView, McpAppViews } from '#main/lib/mcp/apps/mcp-app-views.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import { CodedError } from '#shared/errors.ts';
import { type AppViewerCandidate, sameFileViewerInstallation } from '#shared/files/file-viewers.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { findOpenLimit } from './file-view-policy.ts';

/** A page gets a file in one message, whose limit of 8 MB holds for the Base64 text. */
const maxFileBytes = 5 * 1024 * 1024;

/** The key under which a tool finds the file of its page in the metadata of a call. */
const fileMetadataKey = 'nuvikwork/resource';

export type FileToolCandidate = Extract<AppViewerCandidate, { toolName: string }> & {
  readonly entrypoints: readonly unknown[];
};

interface OpenRequest {
  /** Names the tool. */
  readonly viewerId: string;
  readonly chatId: string;
  readonly subChatId: string;
  readonly filePath: string;
  readonly source: FileOpenSource;
}

interface ReadRequest {
  readonly uri: string;
  /** The page that the file was opened for. */
  readonly caller: FileOpenScope;
  readonly maxBytes: number;
  readonly signal: AbortSignal;
}

type PresentationDeps = ConstructorParameters<typeof FileViewerPresentationService>[0];

interface Deps extends Omit<PresentationDeps, 'requireCandidate'> {
  /** Returns the tool as it is installed now. */
  readonly findCandidate: (viewerId: string) => FileToolCandidate | undefined;
  readonly getViews: () => Pick<McpAppViews, 'callToolOf' | 'getSignal' | 'openFile' | 'release'>;
}

/** Opens files with tools of applications. The page of a tool reads the file that the user has opened, and no other. */
export class AppFileTools {
  readonly #deps: Deps;
  readonly #presentations: FileViewerPresentationService;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#presentations = new FileViewerPresentationService({
      ...deps,
      requireCandidate(candidate) {
        if (sameFileViewerInstallation(deps.findCandidate(candidate.id), candidate)) return;
        throw new CodedError('NKAPP_FILE_VIEWER_UNAVAILABLE');
      },
    });
  }

  /** Calls the tool and returns its page. The page may read the file until its frame is released. */
  async open(
    scope: LocalIdentityScope,
    windowId: number,
    { viewerId, filePath, source, ...conversation }: OpenRequest,
  ): Promise<McpAppFrame> {
    const { findCandidate, getViews } = this.#deps;
    const presentations = this.#presentations;
    const candidate = findCandidate(viewerId);
    if (!candidate) throw new CodedError('NKAPP_FILE_VIEWER_UNAVAILABLE');
    const { serverName, toolName, entrypoints } = candidate;
    const declaredMax = findOpenLimit(entrypoints, 'Tool file entrypoint', filePath);
    const maxBytes = Math.min(declaredMax, maxFileBytes);
    const presentation = await presentations.createArtifact(
      windowId,
      { candidate, filePath },
      { source, maxBytes },
    );
    const release = (): void => presentations.release(presentation);
    try {
      const resource = await presentations.toolResource(presentation);
      const caller = { ...presentation, windowId };
      const file: ViewedFile = {
        assertCurrent: () => void presentations.assert(presentation, windowId),
        getRequestMeta: async () => ({ [fileMetadataKey]: resource }),
        read: (uri, signal) => this.#read({ uri, caller, maxBytes, signal }),
      };
      const { operationId } = presentation;
      const view = { ...conversation, serverName, toolName, operationId, file };
      const frame = getViews().openFile(scope, view);
      if (!frame) throw notOpened('The tool has no page');
      getViews().getSignal(frame.routeId).addEventListener('abort', release);
      const { name, resourceUri } = resource;
      return await this.#callTool(scope, view, {
        ...frame,
        toolInput: { file: { name, resourceUri } },
      });
    } catch (error) {
      release();
      throw error;
    }
  }

  /** Adds the result of the tool to its page. Releases the page if the tool fails. */
  async #callTool(scope: LocalIdentityScope, view: FileView, frame: McpAppFrame) {
    const { toolName, file } = view;
    const { routeId, toolInput } = frame;
    const views = this.#deps.getViews();
    const signal = views.getSignal(routeId);
    // The user has just chosen this tool for the file.
    const call = { name: toolName, arguments: toolInput, signal, isPreauthorized: true };
    try {
      const toolResult = await views.callToolOf(scope, view, call, async () => {
        file.assertCurrent();
        return { meta: await file.getRequestMeta() };
      });
      signal.throwIfAborted();
      if (toolResult.isError) throw notOpened('The tool has failed');
      return { ...frame, toolResult };
    } catch (error) {
      views.release(routeId);
      throw error;
    }
  }

  async #read({ uri, caller, maxBytes, signal }: ReadRequest): Promise<ReadResourceResult> {
    const { realPath } = await this.#deps.bindings.validate({ resourceUri: uri }, caller, caller);
    if ((await stat(realPath)).size > maxBytes) {
      throw new FileOpenResourceError('FILE_TOO_LARGE', 'The file has become too large');
    }
    const content = await readFile(realPath, { signal });
    return { contents: [{ uri, blob: content.toString('base64') }] };
  }
}

function notOpened(message: string): FileOpenResourceError {
  return new FileOpenResourceError('NOT_SUPPORTED', message);
}
