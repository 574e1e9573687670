import type { SaveUpload } from '../composer/attach-files.ts';
import type { Attachment, Draft } from '../composer/draft.ts';
import { pastedText } from '../composer/message-parts.ts';
import type { ViewDrafts } from '../composer/view-references.ts';
import type { AttachmentContent, DocumentOwners, PrefillMode } from './document-owners.ts';
import { standardAppText, type ViewReferences } from './input-material.ts';
import { toAnnotationRecord } from './view-annotations.ts';
import type { ViewBinding } from './view-binding.ts';

interface Deps {
  readonly drafts: ViewDrafts;
  readonly references: Pick<ViewReferences, 'draftLease' | 'assertDraftLease'>;
  readonly saveUpload: SaveUpload;
  /** Lets the user go on writing. */
  readonly focusComposer: () => void;
}

/** Lets a view write into the composer beside it. The user reads everything before sending it. */
export function createComposerInput(
  deps: Deps,
): Required<Pick<DocumentOwners, 'prefill' | 'addAttachment'>> {
  const { drafts, references, focusComposer } = deps;
  return {
    async prefill(text, mode, context) {
      const { sessionKey } = references.draftLease(context);
      drafts.change(sessionKey, (draft) => prefilled(draft, text, mode));
      focusComposer();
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
      focusComposer();
    },
  };
}

/** Puts a view's or an application's text into a draft, without losing what the user has written. */
export function prefilled(draft: Draft, text: string, mode: PrefillMode): Draft {
  const { text: written, suggestedText } = draft;
  // A view replaces only what a view has written.
  const isOwn = written.trim() === '' || written === suggestedText;
  if (isOwn && mode !== 'append') return { ...draft, text, suggestedText: text };
  if (mode === 'if-empty') return draft;
  return { ...draft, text: [written, text].filter(Boolean).join('\n') };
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
    const { path } = await saveUpload({ name, bytes });
    return { attachments: [{ id, name, mediaType: mimeType, size: bytes.length, path }] };
  }
  return { annotations: [toAnnotationRecord(piece, binding)] };
}
