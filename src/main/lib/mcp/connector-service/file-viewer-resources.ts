import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';

interface Deps<Presentation, Mount extends { loadId: string }, Cloud> {
  presentations: {
    create(
      owner: number,
      candidate: AppViewerCandidate,
      subChatId: string,
      filePath: string,
    ): Promise<Presentation>;
    createArtifact(
      owner: number,
      candidate: AppViewerCandidate,
      resourceId: string,
    ): Promise<Presentation>;
    createCloud(
      owner: number,
      candidate: AppViewerCandidate,
      cloud: Cloud,
    ): Promise<Presentation> | Presentation;
    /** Returns the arguments with which the viewer's tool opens the file. */
    toolResource(presentation: Presentation): Promise<{ arguments: Record<string, unknown> }>;
    release(presentation: Presentation): void;
  };
  /** Mounts the views of installed applications into windows. */
  views: {
    prepare(owner: number, presentation: Presentation, gatewayUrl: string): Promise<Mount>;
    release(owner: number, loadId: string): void;
  };
  getGatewayUrl: () => string | undefined;
}

export type FileViewerResource<Presentation, Mount> = Mount & {
  presentation: Presentation;
  toolInput: Record<string, unknown>;
};

/** Prepares the viewers that applications bring for files. `owner` is the id of the window that shows them. */
export class FileViewerResources<Presentation, Mount extends { loadId: string }, Cloud> {
  readonly #deps: Deps<Presentation, Mount, Cloud>;

  constructor(deps: Deps<Presentation, Mount, Cloud>) {
    this.#deps = deps;
  }

  async prepareFileViewerResource(
    owner: number,
    request: { candidate: AppViewerCandidate; subChatId: string; filePath: string },
  ): Promise<FileViewerResource<Presentation, Mount>> {
    const { candidate, subChatId, filePath } = request;
    const { presentations } = this.#deps;
    return this.#mount(owner, await presentations.create(owner, candidate, subChatId, filePath));
  }

  async prepareArtifactFileViewerResource(
    owner: number,
    { candidate, resourceId }: { candidate: AppViewerCandidate; resourceId: string },
  ): Promise<FileViewerResource<Presentation, Mount>> {
    const { presentations } = this.#deps;
    return this.#mount(owner, await presentations.createArtifact(owner, candidate, resourceId));
  }

  async prepareCloudFileViewerResource(
    owner: number,
    { candidate, cloud }: { candidate: AppViewerCandidate; cloud: Cloud },
  ): Promise<FileViewerResource<Presentation, Mount>> {
    return this.#mount(owner, await this.#deps.presentations.createCloud(owner, candidate, cloud));
  }

  /** Releases the presentation and its mount if either cannot be completed. */
  async #mount(
    owner: number,
    presentation: Presentation,
  ): Promise<FileViewerResource<Presentation, Mount>> {
    const { presentations, views, getGatewayUrl } = this.#deps;
    let loadId: string | undefined;
    try {
      const gatewayUrl = getGatewayUrl();
      if (gatewayUrl === undefined) throw new Error('The tool gateway is not running');
      const mount = await views.prepare(owner, presentation, gatewayUrl);
      ({ loadId } = mount);
      const { arguments: toolInput } = await presentations.toolResource(presentation);
      return { ...mount, presentation, toolInput };
    } catch (error) {
      if (loadId !== undefined) views.release(owner, loadId);
      presentations.release(presentation);
      throw error;
    }
  }
}
