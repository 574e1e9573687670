import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { t } from '../locale/t.ts';
import { Button } from './button.tsx';
import { IconButton } from './icon-button.tsx';
import { showErrorToast } from './toast.tsx';

/** A text for the clipboard. A program that shows formatted text takes the HTML. */
export interface CopiedText {
  text: string;
  html?: string;
}

interface CopyButtonProps {
  /** Returns the text to copy. It is called on click. */
  text: () => string | CopiedText;
  label?: string;
  /** Also shows the label, not only as a tooltip. */
  isLabelShown?: boolean;
}

export function CopyButton({ text, label = t('design.copy'), isLabelShown }: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setIsCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = (): void => {
    write(text()).then(() => setIsCopied(true), showErrorToast);
  };
  const icon = isCopied ? Check : Copy;
  const shownLabel = isCopied ? t('design.copied') : label;
  return isLabelShown ? (
    <Button icon={icon} size="small" onClick={copy}>
      {shownLabel}
    </Button>
  ) : (
    <IconButton icon={icon} label={shownLabel} size="small" onClick={copy} />
  );
}

function write(copied: string | CopiedText): Promise<void> {
  const { text, html } = typeof copied === 'string' ? { text: copied } : copied;
  if (html === undefined) return navigator.clipboard.writeText(text);
  const formats = Object.entries({ 'text/plain': text, 'text/html': html });
  const blobs = formats.map(([type, content]) => [type, new Blob([content], { type })]);
  return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}
