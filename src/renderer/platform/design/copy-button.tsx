import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { t } from '../locale/t.ts';
import { IconButton } from './icon-button.tsx';
import { showErrorToast } from './toast.tsx';

interface CopyButtonProps {
  /** Returns the text to copy. It is called on click. */
  text: () => string;
  label?: string;
}

export function CopyButton({ text, label = t('design.copy') }: CopyButtonProps) {
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setIsCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = (): void => {
    navigator.clipboard.writeText(text()).then(() => setIsCopied(true), showErrorToast);
  };
  return (
    <IconButton
      icon={isCopied ? Check : Copy}
      label={isCopied ? t('design.copied') : label}
      size="small"
      onClick={copy}
    />
  );
}
