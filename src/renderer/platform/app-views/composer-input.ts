import { sanitizePrompt } from '#shared/market-bridge/prefill.ts';
import type { SaveUpload } from '../composer/attach-files.ts';
import type { Attachment, Draft } from '../composer/draft.ts';
import { isLongText, pastedText } from '../composer/message-parts.ts';
import type { ViewDrafts } from '../composer/view-references.ts';
import type { AttachmentContent, DocumentOwners, PrefillMode } from './document-owners.ts';
import { standardAppText } from './input-content.ts';
import { type ViewReferences } from './input-material.ts';
import { toAnnotationRecord } from './view-annotations.ts';
import type { ViewBinding } from './view-binding.ts';

interface Deps {
  readonly drafts: ViewDrafts;
  readonly references: Pick<ViewReferences, 'draftLease' | 'assertDraftLease'>;
  readonly saveUpload: SaveUpload;
  /** The focus stays where it is: the next key may be meant for the view, and must not send the message. */
  readonly showComposer: () => void;
}

/** Lets a view write into the composer beside it. The user reads everything before sending it. */
export function createComposerInput(
  deps: Deps,
): Required<Pick<DocumentOwners, 'prefill' | 'addAttachment'>> {
  const { drafts, references, showComposer } = deps;
  return {
    async prefill(text, mode, context) {
      const { sessionKey } = references.draftLease(context);
      drafts.change(sessionKey, (draft) => prefilled(draft, text, mode));
      showComposer();
    },
    async addAttachment(content, context) {
      const lease = references.draftLease(context);
      const added = await Promise.all(
        content.map((piece) => readPiece(piece, context.binding, deps.saveUpload)),
      );
      references.assertDraftLease(context, lease);
      drafts.change(lease.sessionKey, (draft) => ({
        ...draft,
        attachments: [
          ...draft.attachments,
          ...added.flatMap(({ attachments = [] }) => attachments),
        ],
        annotations: [
          ...(draft.annotations ?? []),
          ...added.flatMap(({ annotations = [] }) => annotations),
        ],
      }));
      showComposer();
    },
  };
}

/** Puts a view's or an application's text into a draft, without losing what the user has written. */
export function prefilled(draft: Draft, text: string, mode: PrefillMode): Draft {
  const { text: written, suggestedText } = draft;
  const shown = sanitizePrompt(text);
  if (isLongText(shown)) {
    return { ...draft, attachments: [...draft.attachments, pastedText(shown)] };
  }
  // A view replaces only what a view has written.
  const isOwn = written.trim() === '' || written === suggestedText;
  if (isOwn && mode !== 'append') return { ...draft, text: shown, suggestedText: shown };
  if (mode === 'if-empty') return draft;
  return { ...draft, text: [written, shown].filter(Boolean).join('\n') };
}

async function readPiece(
  piece: AttachmentContent,
  binding: ViewBinding,
  saveUpload: SaveUpload,
): Promise<{ attachments?: Attachment[]; annotations?: Draft['annotations'] }> {
  if (piece.type === 'text') return { attachments: [pastedText(standardAppText([piece]))] };
  if (piece.type === 'image') {
    const { data, mimeType } = piece as { type: string; data: string; mimeType: string };
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    const id = crypto.randomUUID();
    const name = `${id.slice(0, 8)}.${mimeType === 'image/png' ? 'png' : 'jpg'}`;
    const { path, isOwnFile } = await saveUpload({ name, bytes });
    const attachment = { id, name, mediaType: mimeType, size: bytes.length, path, isOwnFile };
    return { attachments: [attachment] };
  }
  return { annotations: [toAnnotationRecord(piece, binding)] };
}
