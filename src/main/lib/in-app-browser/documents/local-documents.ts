import { randomBytes } from 'node:crypto';
import path from 'node:path';
import type { HtmlPreviews } from '#main/lib/files/viewing/html-previews.ts';
import { removeUnrestrictedFeatures } from '#platform/shell/browser/unrestricted-features.ts';
import type { GuestSession } from '#platform/shell/guests/api.ts';
import type { LocalFile } from '../tabs/tab-record.ts';

interface OpenDocument {
  file: LocalFile;
  partition: string;
  folder: string;
}

const hostPattern = /^document-[\da-f]{32}\.localhost$/;

/** Documents may not get round the content policy that keeps them off the network. Their frames may have no origin. */
export const documentScript = String.raw`if (/^(?:null|http:\/\/document-[\da-f]{32}\.localhost)$/.test(origin)) {
  ${removeUnrestrictedFeatures}
}`;

/** Serves local HTML documents, with the files beside them, to the guests of one partition. */
export class LocalDocuments {
  readonly #documents = new Map<string, OpenDocument>();
  #previews: Promise<HtmlPreviews> | undefined;

  /** Serves the file until its `close` is called, and sets both members of the record. */
  async open(
    file: LocalFile,
    partition: string,
    session: Pick<GuestSession, 'serve'>,
  ): Promise<string> {
    file.close?.();
    const host = `document-${randomBytes(16).toString('hex')}.localhost`;
    const folder = path.dirname(file.filePath);
    this.#documents.set(host, { file, partition, folder });
    try {
      const previews = await (this.#previews ??= this.#loadPreviews());
      const preview = await previews.open({ subChatId: host, path: file.filePath });
      const { host: token, pathname } = new URL(preview.address);
      const answer = async (request: Request): Promise<Response> => {
        const url = new URL(request.url);
        const response = await previews.serve(
          new Request(`html-preview://${token}${url.pathname}`),
        );
        // Without an origin, a document can show the files beside it, but not read them and take them along to a site.
        response.headers.append('content-security-policy', 'sandbox allow-scripts');
        return response;
      };
      const stopServing = session.serve(host, answer, { isSecret: true });
      file.address = `http://${host}${pathname}`;
      file.close = () => {
        stopServing();
        preview.close();
        this.#documents.delete(host);
      };
      return file.address;
    } catch (error) {
      this.#documents.delete(host);
      throw error;
    }
  }

  /** Returns whether the address is that of a local document, whether it is still open or not. */
  isArtifactResourceUrl(url: string): boolean {
    return URL.canParse(url) && hostPattern.test(new URL(url).hostname);
  }

  /** Returns the file that a guest of the partition means by an address, if it lies beside an open document. */
  resolveResource(url: string, partition: string): string | undefined {
    if (!this.isArtifactResourceUrl(url)) return undefined;
    const { hostname, pathname } = new URL(url);
    const document = this.#documents.get(hostname);
    if (document?.partition !== partition) return undefined;
    try {
      const file = path.join(document.folder, decodeURIComponent(pathname));
      // `verifyAccess` decides about the real path before the file is opened.
      return file.startsWith(document.folder + path.sep) ? file : undefined;
    } catch {
      return undefined;
    }
  }

  /** Loads the code with the first document, because its table of file types is large. */
  async #loadPreviews(): Promise<HtmlPreviews> {
    const module = await import('#main/lib/files/viewing/html-previews.ts');
    return new module.HtmlPreviews({
      authorize: async ({ subChatId: host, path: file }) => {
        const document = this.#documents.get(host);
        if (!document) throw new Error('The document is closed');
        return document.file.verifyAccess(file);
      },
    });
  }
}
