import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { lookup } from 'mime-types';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { CodedError } from '#shared/errors.ts';
import {
  readDeliverableFile,
  withDeliverableFile,
} from '../../framework/media/deliverable-files.ts';
import type { TeamsReplyContext } from '../conversations.ts';
import type { ConversationFacts } from '../gateway/frames.ts';
import type { TeamsGatewayApi } from '../gateway/gateway-api.ts';
import { type GatewayCommands, MAX_INLINE_WS_PAYLOAD_BYTES } from '../gateway/gateway-commands.ts';
import { type ActionOutcome, mapStatusToOutcome } from './action-outcome.ts';

/** The content travels in base64, next to the other fields of its frame. */
const maxInlineBytes = Math.floor(((MAX_INLINE_WS_PAYLOAD_BYTES - 16 * 1024) * 3) / 4);
const maxOffers = 100;
/** The storage takes parts of less than 60 MB, whose sizes are multiples of 320 KB. */
const storagePartBytes = 64 * 320 * 1024;

const consentSchema = z.object({
  action: z.string(),
  context: z.object({ consentId: z.string() }),
  uploadInfo: z
    .object({
      name: z.string().optional(),
      uploadUrl: z.string(),
      contentUrl: z.string(),
      uniqueId: z.string(),
      fileType: z.string(),
    })
    .optional(),
});

interface Deps {
  client: Pick<GatewayCommands, 'send' | 'uploadFile' | 'uploadFileRef'>;
  api: Pick<TeamsGatewayApi, 'uploadMedia'>;
  getSessionToken: () => string;
  fetch: typeof globalThis.fetch;
}

interface OutgoingFile {
  path: string;
  name: string;
}

/** A file that waits for its recipient's consent. */
export type Offer = OutgoingFile & { context: TeamsReplyContext; size: number };

/** Sends files. In personal chats, Teams accepts one only with the recipient's consent, except for small pictures. */
export class TeamsFileSender {
  readonly #deps: Deps;
  readonly #offers: Map<string, Offer>;

  constructor(deps: Deps, offers: Map<string, Offer>) {
    this.#deps = deps;
    this.#offers = offers;
  }

  /** Returns "pending" if the recipient has to agree first. */
  async send(file: OutgoingFile, context: TeamsReplyContext): Promise<'sent' | 'pending'> {
    const { client, api, getSessionToken } = this.#deps;
    const { reference } = context;
    const contentType = typeOf(file);
    const { size } = await stat(file.path);
    const isInline = size <= maxInlineBytes;
    const isPersonal = context.teamsConversationType === 'personal' || !context.isGroup;
    if (isPersonal && !(isInline && contentType.startsWith('image/'))) {
      await this.#offer({ ...file, context, size });
      return 'pending';
    }
    const facts = { fileName: file.name, contentType, ...toFacts(context) };
    if (isInline) {
      const fileContent = (await readDeliverableFile(file.path)).toString('base64');
      await client.uploadFile(reference, { ...facts, fileContent });
    } else {
      const mediaToken = await withDeliverableFile(
        file.path,
        (content) => api.uploadMedia(content, getSessionToken()),
        contentType,
      );
      await client.uploadFileRef(reference, { ...facts, mediaToken, fileSize: size });
    }
    return 'sent';
  }

  /** Sends a file after its recipient has agreed, or forgets it. An offer is lost when the application restarts. */
  async handleConsent(value: unknown): Promise<ActionOutcome> {
    const consent = consentSchema.parse(value);
    const { consentId } = consent.context;
    const offer = this.#offers.get(consentId);
    this.#offers.delete(consentId);
    const status = consent.action === 'accept' ? 'authorized' : 'declined';
    const outcome = mapStatusToOutcome(offer ? status : 'expired', consent.uploadInfo);
    const { uploadInfo } = consent;
    if (!offer || outcome.status !== 'authorized' || !uploadInfo) return outcome;
    const { context, size, name, path } = offer;
    const { uploadUrl, contentUrl, uniqueId, fileType } = uploadInfo;
    if (size <= maxInlineBytes) {
      await this.#deps.client.uploadFile(context.reference, {
        fileName: name,
        contentType: typeOf(offer),
        fileContent: (await readDeliverableFile(path)).toString('base64'),
        consentId,
        uploadUrl,
        contentUrl,
        uniqueId,
        fileType,
        ...toFacts(context),
      });
      return outcome;
    }
    await withDeliverableFile(path, (content) => this.#putContent(uploadUrl, content));
    await this.#deps.client.send(context.reference, {
      attachments: [
        {
          contentType: 'application/vnd.microsoft.teams.card.file.info',
          contentUrl,
          name,
          content: { uniqueId, fileType },
        },
      ],
    });
    return outcome;
  }

  async #offer(offer: Offer): Promise<void> {
    const consentId = randomUUID();
    const context = { consentId };
    this.#offers.set(consentId, offer);
    const [oldest] = this.#offers.keys();
    if (this.#offers.size > maxOffers) this.#offers.delete(oldest!);
    await this.#deps.client.send(offer.context.reference, {
      attachments: [
        {
          contentType: 'application/vnd.microsoft.teams.card.file.consent',
          name: offer.name,
          content: {
            description: t('channels.teams.file.offer'),
            sizeInBytes: offer.size,
            acceptContext: context,
            declineContext: context,
          },
        },
      ],
    });
  }

  /** The recipient's own storage takes the file directly. */
  async #putContent(address: string, content: Blob): Promise<void> {
    const url = new URL(address);
    const isStorage = /\.(?:sharepoint\.com|sharepoint\.cn|1drv\.com)$/.test(url.hostname);
    if (url.protocol !== 'https:' || !isStorage) throw new CodedError('TEAMS_FILE_ADDRESS_REFUSED');
    for (let start = 0; start < content.size; start += storagePartBytes) {
      const part = content.slice(start, start + storagePartBytes);
      const range = `bytes ${start}-${start + part.size - 1}/${content.size}`;
      const headers = { 'content-range': range };
      const response = await this.#deps.fetch(url, { method: 'PUT', headers, body: part });
      if (!response.ok) throw new Error(`Upload failed: ${response.status}`);
    }
  }
}

function typeOf({ name }: OutgoingFile): string {
  return lookup(name) || 'application/octet-stream';
}

function toFacts(context: TeamsReplyContext): ConversationFacts {
  const { teamsConversationType: scope, channelMembershipType, teamId, channelId } = context;
  return { scope, channelMembershipType, teamId, channelId };
}
