import { ClipboardType, X } from 'lucide-react';
import { useMemo, useState } from 'react';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { Picture } from '../design/picture.tsx';
import { localFileAddress } from '../desktop/local-file.ts';
import { Dialog } from '../design/dialog.tsx';
import { FileIcon } from '../design/file-icon.tsx';
import { IconButton } from '../design/icon-button.tsx';
import { formatSize } from '../locale/format.ts';
import { t } from '../locale/t.ts';
import type { Attachment } from './draft.ts';

interface AttachmentChipProps {
  attachment: Attachment;
  /** The conversation in which the attachment was sent. */
  subChatId?: string;
  /** The address of a picture that is not on this computer. */
  picture?: string;
  /** Given only while the message is a draft. */
  onRemove?: () => void;
  onOpen?: () => void;
}

/** Shows an attachment of a draft or of a sent message. */
export function AttachmentChip(props: AttachmentChipProps) {
  const { attachment, subChatId, picture, onRemove, onOpen } = props;
  const { name, size, text } = attachment;
  const [isRead, setIsRead] = useState(false);
  const open = onOpen ?? (text === undefined ? undefined : () => setIsRead(true));
  const label = name || t('composer.pastedText');
  // A pasted text can have megabytes, and the chip is drawn with every key.
  const lines = useMemo(() => text !== undefined && countLines(text), [text]);
  const details = lines || (size !== undefined && formatSize(size));
  return (
    <div className="relative flex h-12 max-w-60 items-center gap-2.5 rounded-control border border-line bg-raised py-1 pr-3 pl-1.5">
      <Preview attachment={attachment} subChatId={subChatId} picture={picture} />
      <span className="min-w-0">
        <span className="block truncate">{escapeHidden(label)}</span>
        {details && <span className="block text-small text-muted">{details}</span>}
      </span>
      {open && (
        <button
          type="button"
          aria-label={t('composer.openAttachment', { name: label })}
          className="absolute inset-0 rounded-control hover:bg-hover"
          onClick={open}
        />
      )}
      {onRemove && (
        <IconButton
          icon={X}
          label={t('composer.removeAttachment', { name: label })}
          size="small"
          className="relative -mr-1.5"
          onClick={onRemove}
        />
      )}
      <Dialog isOpen={isRead} onClose={() => setIsRead(false)} title={label} width="wide">
        <pre
          tabIndex={0}
          // The message box around the attachment would scroll the conversation.
          onKeyDown={(event) => event.stopPropagation()}
          className="selectable text-small wrap-anywhere whitespace-pre-wrap"
        >
          {text}
        </pre>
      </Dialog>
    </div>
  );
}

function Preview({
  attachment,
  subChatId,
  picture,
}: Pick<AttachmentChipProps, 'attachment' | 'subChatId' | 'picture'>) {
  const [isBroken, setIsBroken] = useState(false);
  const { name, path, mediaType } = attachment;
  const isLocalPicture = path !== undefined && mediaType.startsWith('image/');
  const address = picture ?? (isLocalPicture ? localFileAddress(path, subChatId) : undefined);
  if (address && !isBroken) {
    return (
      <Picture
        src={address}
        alt=""
        className="size-9 shrink-0 rounded-[5px] bg-sunken object-cover outline outline-line"
        onError={() => setIsBroken(true)}
      />
    );
  }
  return (
    <span className="flex size-9 shrink-0 items-center justify-center rounded-[5px] bg-sunken text-muted">
      {path === undefined ? <ClipboardType size={16} aria-hidden /> : <FileIcon name={name} />}
    </span>
  );
}

function countLines(text: string): string {
  return t('composer.lines', { count: text.split('\n').length });
}
