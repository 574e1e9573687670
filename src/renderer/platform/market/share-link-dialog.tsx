import { useEffect, useState } from 'react';
import { useAtomValue } from 'jotai';
import { Button } from '../design/button.tsx';
import { Dialog } from '../design/dialog.tsx';
import { TextField } from '../design/field.tsx';
import { toast } from '../design/toast.tsx';
import { languageAtom } from '../locale/language.ts';
import { t } from '../locale/t.ts';

interface ShareLinkOptions {
  shareUrl: string;
  /** An ISO time, or null for a link that does not expire. */
  expiresAt: string | null;
  /** The name of what is shared, which is copied with the link. */
  copyContent?: string;
  onCopied?: () => void;
}

const copiedMs = 2000;

/** Returns the text that goes to the clipboard. */
export function buildShareText(url: string, name?: string): string {
  return name ? t('extensions.share.message', { name, url }) : url;
}

/** Returns the texts and actions of the dialog that shows a link. */
export function useShareLinkDialog(options: ShareLinkOptions) {
  const { shareUrl, expiresAt, copyContent, onCopied } = options;
  const language = useAtomValue(languageAtom);
  const [state, setState] = useState<'idle' | 'copying' | 'copied'>('idle');
  useEffect(() => {
    if (state !== 'copied') return undefined;
    const timer = setTimeout(() => setState('idle'), copiedMs);
    return () => clearTimeout(timer);
  }, [state]);
  const copy = async (): Promise<void> => {
    setState('copying');
    try {
      await navigator.clipboard.writeText(buildShareText(shareUrl, copyContent));
      setState('copied');
      onCopied?.();
    } catch {
      setState('idle');
      toast.error(t('extensions.share.copyFailed'));
    }
  };
  const copyLabels = {
    idle: 'extensions.share.copy',
    copying: 'extensions.share.copying',
    copied: 'extensions.share.copied',
  } as const;
  return {
    expiry:
      expiresAt === null
        ? t('extensions.share.noExpiry')
        : t('extensions.share.expires', { time: formatExpiry(expiresAt, language) }),
    copyLabel: t(copyLabels[state]),
    isCopying: state === 'copying',
    copy,
  };
}

function formatExpiry(time: string, language: string): string {
  return new Intl.DateTimeFormat(language, {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  }).format(new Date(time));
}

interface ShareLinkDialogProps {
  name: string;
  link: { shareUrl: string; expiresAt: string | null };
  onClose: () => void;
}

/** Shows the link with which others can install a copy. */
export function ShareLinkDialog({ name, link, onClose }: ShareLinkDialogProps) {
  const model = useShareLinkDialog({ ...link, copyContent: name });
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('extensions.share.title', { name })}
      description={t('extensions.share.text')}
      footer={
        <Button kind="primary" isBusy={model.isCopying} onClick={() => void model.copy()}>
          {model.copyLabel}
        </Button>
      }
    >
      <TextField
        readOnly
        label={t('extensions.share.address')}
        hint={model.expiry}
        value={link.shareUrl}
        onFocus={({ target }) => target.select()}
      />
    </Dialog>
  );
}
