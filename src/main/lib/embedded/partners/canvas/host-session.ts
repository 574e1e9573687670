import { open } from 'node:fs/promises';
import path from 'node:path';
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import {
  HOST_CONTRACT_ID,
  HOST_CONTRACT_VERSION,
  HOST_FILE_READ_MAX_BYTES,
} from '#shared/embedded-apps/bridge-channels.ts';
import { CodedError } from '#shared/errors.ts';
import type { CanvasPresentation } from '#shared/partners/canvas.ts';
import type { PartnerHostSession } from './lease.ts';

interface Deps {
  partnerId: string;
  presentation: CanvasPresentation;
  /** Lets the user choose files. Returns their paths. */
  chooseFiles: (options: { many: boolean }) => Promise<readonly string[]>;
  openExternal: (url: string) => Promise<void>;
  sendCommand: (command: object) => void;
  onReady: () => void;
}

const connectSchema = z.object({
  contract: z.literal(HOST_CONTRACT_ID).optional(),
  version: z.literal(HOST_CONTRACT_VERSION),
});
const chooseSchema = z.object({ multiple: z.boolean().optional() }).default({});
const readSchema = z.object({
  fileId: z.string(),
  offset: z.int().min(0).default(0),
  length: z.int().min(1).max(HOST_FILE_READ_MAX_BYTES).optional(),
});
const linkSchema = z.object({ url: z.url({ protocol: /^https?$/ }) });
const eventSchema = z.object({ type: z.string() });

type Reply = { ok: true; value: unknown } | { ok: false; error: string };

/** Serves the partner's application. It reads only files that the user has chosen there. */
export class CanvasHostSession implements PartnerHostSession {
  readonly #deps: Deps;
  readonly #files = new Map<string, string>();
  #presentation: CanvasPresentation;
  #isConnected = false;
  #isRevoked = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#presentation = deps.presentation;
  }

  configure(presentation: CanvasPresentation): void {
    this.#presentation = presentation;
    if (this.#isConnected) this.#deps.sendCommand({ type: 'presentation', presentation });
  }

  async connect(request: unknown): Promise<Reply> {
    return reply(() => {
      this.#assertUsable();
      connectSchema.parse(request);
      this.#isConnected = true;
      const { partnerId } = this.#deps;
      const contract = { contract: HOST_CONTRACT_ID, version: HOST_CONTRACT_VERSION };
      return { ...contract, partnerId, presentation: this.#presentation };
    });
  }

  async call(method: unknown, params: unknown): Promise<Reply> {
    return reply(async () => {
      this.#assertUsable();
      if (!this.#isConnected) throw new CodedError('FLICKO_HOST_NOT_CONNECTED');
      switch (method) {
        case 'files.choose': {
          const { multiple = false } = chooseSchema.parse(params ?? undefined);
          const chosen = await this.#deps.chooseFiles({ many: multiple });
          this.#assertUsable();
          return chosen.map((file) => {
            const fileId = randomUUID();
            this.#files.set(fileId, file);
            return { fileId, name: path.basename(file) };
          });
        }
        case 'files.read':
          return this.#read(readSchema.parse(params));
        case 'links.open':
          return this.#deps.openExternal(linkSchema.parse(params).url);
        default:
          throw new CodedError('FLICKO_HOST_METHOD_UNKNOWN');
      }
    });
  }

  /** Takes an event of the application. Unknown ones are ignored. */
  emit(event: unknown): void {
    if (!this.#isRevoked && eventSchema.safeParse(event).data?.type === 'ready') {
      this.#deps.onReady();
    }
  }

  revokeSession(): void {
    this.#isRevoked = true;
    this.#files.clear();
  }

  destroy(): void {
    this.#isConnected = false;
  }

  #assertUsable(): void {
    if (this.#isRevoked) throw new CodedError('FLICKO_HOST_SESSION_REVOKED');
  }

  async #read({ fileId, offset, length }: z.infer<typeof readSchema>): Promise<object> {
    const file = this.#files.get(fileId);
    if (file === undefined) throw new CodedError('FLICKO_HOST_FILE_UNKNOWN');
    const handle = await open(file);
    try {
      const { size } = await handle.stat();
      const wanted = Math.min(length ?? size, Math.max(0, size - offset));
      if (wanted > HOST_FILE_READ_MAX_BYTES) throw new CodedError('FLICKO_HOST_FILE_TOO_LARGE');
      const { bytesRead, buffer } = await handle.read(Buffer.alloc(wanted), 0, wanted, offset);
      this.#assertUsable();
      return { size, data: buffer.subarray(0, bytesRead).toString('base64') };
    } finally {
      await handle.close();
    }
  }
}

/** The partner learns the code of a failure, but no path or other detail of this computer. */
async function reply(work: () => unknown): Promise<Reply> {
  try {
    return { ok: true, value: await work() };
  } catch (error) {
    const isInvalid = error instanceof z.ZodError;
    const code = error instanceof CodedError ? error.code : 'host-error';
    return { ok: false, error: isInvalid ? 'invalid-params' : code };
  }
}
