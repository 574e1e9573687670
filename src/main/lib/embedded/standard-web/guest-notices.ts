import type { StandardWebNotice } from '#shared/standard-web/opening.ts';
import { toPublicStandardWebUrl } from '#shared/standard-web/navigation-credential.ts';
import type { GuestRecord } from './types.ts';

type NoticeContent = StandardWebNotice extends infer Notice
  ? Notice extends StandardWebNotice
    ? Omit<
        Notice,
        'ticketId' | 'guestHandle' | 'guestGeneration' | 'documentGeneration' | 'deliveryNonce'
      >
    : never
  : never;

type DocumentPhase = Extract<StandardWebNotice, { type: 'document-changed' }>['phase'];

interface Deps {
  /** Sends a notice to the page of a window. */
  notify: (windowId: number, notice: StandardWebNotice) => void;
  isLive: (record: GuestRecord) => boolean;
}

/** Tells the page of the owner window what happens to a guest. */
export class GuestNotices {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  documentChanged(record: GuestRecord, phase: DocumentPhase): void {
    const { descriptor, previousDescriptor = descriptor } = record;
    this.send(record, {
      type: 'document-changed',
      phase,
      previousDocumentGeneration: previousDescriptor.documentGeneration,
      previousDeliveryNonce: previousDescriptor.deliveryNonce,
      guest: descriptor,
    });
  }

  businessUrlChanged(record: GuestRecord, url: string): void {
    if (!record.input.businessOrigin(url)) return;
    this.send(record, { type: 'business-url-changed', url: toPublicStandardWebUrl(url) });
  }

  metadataChanged(record: GuestRecord): void {
    const { metadata } = record;
    if (metadata) this.send(record, { type: 'metadata-changed', metadata });
  }

  /** Drops a notice that cannot be delivered. */
  send(record: GuestRecord, content: NoticeContent): void {
    if (!this.#deps.isLive(record)) return;
    try {
      this.#deps.notify(record.input.owner.id, createNotice(record, content));
    } catch {
      // The window is closing.
    }
  }
}

export function createNotice(record: GuestRecord, content: NoticeContent): StandardWebNotice {
  return { ...content, ...identify(record) };
}

/** Returns the fields that name the guest and its present document. */
export function identify({ input, descriptor }: GuestRecord) {
  const { handle, generation, documentGeneration, deliveryNonce } = descriptor;
  return {
    ticketId: input.ticketId,
    guestHandle: handle,
    guestGeneration: generation,
    documentGeneration,
    deliveryNonce,
  };
}
