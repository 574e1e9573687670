import { FileDown } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';

/** Covers the screen while files are dragged over the window. */
export function DropOverlay({ title }: { title: string }) {
  return (
    <div className="pointer-events-none absolute inset-2 z-30 flex flex-col items-center justify-center gap-1 rounded-card border-2 border-dashed border-accent bg-raised/95 text-center">
      <FileDown size={24} className="mb-2 text-accent" aria-hidden />
      <p className="font-medium">{t('knowledgeBase.dropUploadTitle')}</p>
      <p>{t('knowledgeBase.dropUploadSubtitle', { title })}</p>
      <p className="text-small text-muted">{t('knowledgeBase.dropUploadHint')}</p>
    </div>
  );
}
