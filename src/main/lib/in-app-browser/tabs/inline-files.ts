/** A file of a task that a window previews in a browser session of its own. */
export interface InlineTaskFile {
  windowId: number;
  /** Returns whether the window still shows the preview. */
  hostCurrent: () => boolean;
  /** Returns whether the identity that opened the preview is still active. */
  current: () => boolean;
  release: () => void;
}

export class InlineTaskFiles {
  readonly #files = new Map<string, InlineTaskFile>();

  add(subChatId: string, file: InlineTaskFile): void {
    this.#files.set(subChatId, file);
  }

  has(subChatId: string): boolean {
    return this.#files.has(subChatId);
  }

  get(subChatId: string): InlineTaskFile | undefined {
    return this.#files.get(subChatId);
  }

  release(subChatId: string): void {
    const file = this.#files.get(subChatId);
    this.#files.delete(subChatId);
    file?.release();
  }

  /** Releases the previews that an earlier identity opened. */
  releaseStale(): void {
    for (const [subChatId, file] of this.#files) {
      if (!file.current()) this.release(subChatId);
    }
  }

  releaseWindow(windowId: number): void {
    for (const [subChatId, file] of this.#files) {
      if (file.windowId === windowId) this.release(subChatId);
    }
  }

  releaseAll(): void {
    for (const subChatId of this.#files.keys()) this.release(subChatId);
  }
}
