import { randomBytes } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import mimeTypes from 'mime-types';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { delay } from '#shared/async/abort.ts';
import { decodeText } from '#shared/decode-text.ts';
import { CodedError, errorCode, hasErrorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getFileService } from '../access/file-service.ts';
import { serveFrameAddress } from './enclosing-page.ts';

const maxFileSize = 30 * 1024 * 1024;
const changeIntervalMs = 500;
const servedTypes =
  /^(?:image|audio|video|font)\/|^text\/(?:html|css|csv|javascript)$|^application\/(?:json|wasm)$/;

const sandbox = 'allow-scripts allow-same-origin';
/** A page may run scripts and load files from its own folder. It may not load anything from the network. */
const policy = [
  `sandbox ${sandbox}`,
  "default-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval'",
  'worker-src blob:',
  "object-src 'none'",
  "form-action 'none'",
].join('; ');

/** Tells the window what the user has selected, and that something was blocked. */
const reporter = `<script>{
  const post = (message) => parent.postMessage(message, '*');
  document.addEventListener('selectionchange', () => {
    const quote = getSelection().toString().trim().slice(0, 4000);
    const target = { kind: 'text', referenceSpace: 'rendered-text', quote };
    post({ type: 'mark', target: quote ? target : undefined });
  });
  addEventListener('securitypolicyviolation', () => post({ type: 'notice', notice: 'offline' }));
}</script>`;

interface Session {
  scope: LocalIdentityScope;
  folder: string;
  /** Returns the path to read from, or throws. */
  authorize: (path: string) => Promise<string>;
  /** The files that the page has loaded, with the time of their last change. */
  loaded: Map<string, number>;
}

interface HtmlPreview {
  address: string;
  /** Resolves when a file that the page has loaded changes, or when the signal aborts. */
  whenOutdated: (signal?: AbortSignal) => Promise<void>;
  close: () => void;
}

/** Serves each previewed HTML file, with the files beside it, on a random origin of its own. */
export class HtmlPreviews {
  readonly #sessions = new Map<string, Session>();
  readonly #authorize: (file: ConversationFile) => Promise<string>;

  constructor(deps: { authorize: (file: ConversationFile) => Promise<string> }) {
    this.#authorize = deps.authorize;
  }

  /** Returns the page's logical address, which answers until `close` is called. */
  open({ subChatId, path: file }: ConversationFile): Promise<HtmlPreview> {
    return this.openOwn(file, (member) => this.#authorize({ subChatId, path: member }));
  }

  /** Opens a page that no conversation holds. `authorize` decides about it and about each file beside it. */
  async openOwn(file: string, authorize: Session['authorize']): Promise<HtmlPreview> {
    const scope = captureLocalIdentityScope();
    const target = await authorize(file);
    if ((await stat(target)).size > maxFileSize) throw new CodedError('FILE_TOO_LARGE');
    // The token shares a name in a host, which has at most 63 characters, with the scheme and its key.
    const token = randomBytes(15).toString('hex');
    const loaded = new Map<string, number>();
    const folder = path.dirname(target);
    this.#sessions.set(token, { scope, folder, authorize, loaded });
    return {
      address: `html-preview://${token}/${encodeURIComponent(path.basename(target))}`,
      whenOutdated: (signal) => waitForChange(loaded, signal),
      close: () => void this.#sessions.delete(token),
    };
  }

  async serve(request: Request): Promise<Response> {
    const enclosingPage = serveFrameAddress(request, sandbox);
    if (enclosingPage) return enclosingPage;
    const { host, pathname } = new URL(request.url);
    const session = this.#sessions.get(host);
    if (!session) return new Response(null, { status: 404 });
    try {
      const scope = captureLocalIdentityScope(session.scope);
      const member = decodeURIComponent(pathname);
      const response = await runWithChatIdentityScope(scope, () => this.#read(session, member));
      assertLocalIdentityScope(scope);
      return response;
    } catch (error) {
      const isMissing = errorCode(error) === 'ENOENT' || hasErrorCode(error, 'FILE_NOT_FOUND');
      return new Response(null, { status: isMissing ? 404 : 403 });
    }
  }

  async #read({ authorize, folder, loaded }: Session, member: string): Promise<Response> {
    const inside = await authorizeExistingPath(path.join(folder, member), [folder]);
    const file = await authorize(inside);
    const type = mimeTypes.lookup(file) || '';
    const isHidden = /(?:^|[/\\])\./.test(path.relative(folder, file));
    const stats = await stat(file);
    if (isHidden || !servedTypes.test(type) || !stats.isFile() || stats.size > maxFileSize) {
      throw new CodedError('FILE_ACCESS_DENIED');
    }
    loaded.set(file, stats.mtimeMs);
    const bytes = await readFile(file);
    return new Response(type === 'text/html' ? addReporter(await decodeText(bytes)) : bytes, {
      headers: {
        'content-type': mimeTypes.contentType(type) || type,
        'content-security-policy': policy,
        'x-dns-prefetch-control': 'off',
        // The page's host name is a secret.
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      },
    });
  }
}

/** Polls, as the viewer does for the page itself, and lets a file that is being written come to rest. */
async function waitForChange(loaded: ReadonlyMap<string, number>, signal?: AbortSignal) {
  let previous = '';
  while (!signal?.aborted) {
    await delay(changeIntervalMs, signal).catch(() => {});
    const changes: string[] = [];
    for (const [file, loadedAt] of loaded) {
      const time = await stat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => loadedAt,
      );
      if (time !== loadedAt) changes.push(`${file} ${time}`);
    }
    const current = changes.join('\n');
    if (current && current === previous) return;
    previous = current;
  }
}

/** The script goes after the doctype; before it, the page would render in quirks mode. */
function addReporter(html: string): string {
  return html.replace(/^\s*(?:<!--[^]*?-->\s*)?<!doctype[^>]*>|^/i, (start) => start + reporter);
}

let previews: HtmlPreviews | undefined;

export function getHtmlPreviews(): HtmlPreviews {
  previews ??= new HtmlPreviews({ authorize: (file) => getFileService().authorize(file) });
  return previews;
}
