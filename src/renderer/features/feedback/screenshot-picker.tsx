import { ImagePlus, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { readDataUrl } from '#renderer/platform/desktop/read-data-url.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  maxFeedbackScreenshotBytes,
  maxFeedbackScreenshots,
} from '#shared/diagnostics/feedback.ts';

const imageTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

interface ScreenshotPickerProps {
  /** Data URLs. */
  pictures: string[];
  onChange: (pictures: string[]) => void;
}

/** Shows the pictures that go with the feedback. Each can be looked at and removed. */
export function ScreenshotPicker({ pictures, onChange }: ScreenshotPickerProps) {
  const input = useRef<HTMLInputElement>(null);
  const [opened, setOpened] = useState<string>();
  const add = async (files: readonly File[]): Promise<void> => {
    const usable = files.filter(
      ({ type, size }) => imageTypes.includes(type) && size <= maxFeedbackScreenshotBytes,
    );
    const room = maxFeedbackScreenshots - pictures.length;
    if (usable.length < files.length || usable.length > room) {
      toast.warning(t('feedback.screenshots.limit', { count: maxFeedbackScreenshots }));
    }
    onChange([...pictures, ...(await Promise.all(usable.slice(0, room).map(readDataUrl)))]);
  };
  return (
    <section aria-label={t('feedback.screenshots')} className="flex flex-col gap-1.5">
      <h3 className="font-medium">{t('feedback.screenshots')}</h3>
      <ul className="flex flex-wrap gap-2">
        {pictures.map((picture, index) => (
          <li key={picture} className="relative">
            <button
              type="button"
              aria-label={t('feedback.screenshots.open', { number: index + 1 })}
              className="block h-18 w-28 overflow-hidden rounded-control border border-line-strong bg-sunken"
              onClick={() => setOpened(picture)}
            >
              <Picture src={picture} alt="" className="size-full object-cover" />
            </button>
            <IconButton
              icon={X}
              kind="secondary"
              size="small"
              label={t('feedback.screenshots.remove', { number: index + 1 })}
              className="absolute top-1 right-1"
              onClick={() => onChange(pictures.filter((other) => other !== picture))}
            />
          </li>
        ))}
        {pictures.length < maxFeedbackScreenshots && (
          <li>
            <button
              type="button"
              className="flex h-18 w-28 flex-col items-center justify-center gap-1 rounded-control border border-dashed border-line-strong text-small text-muted transition-colors hover:bg-hover hover:text-ink"
              onClick={() => input.current?.click()}
            >
              <ImagePlus size={16} aria-hidden />
              {t('feedback.screenshots.add')}
            </button>
          </li>
        )}
      </ul>
      <FileInput
        ref={input}
        multiple
        accept={imageTypes.join()}
        aria-label={t('feedback.screenshots.add')}
        onChoose={(files) => void add(files)}
      />
      {opened && (
        <Dialog
          isOpen
          onClose={() => setOpened(undefined)}
          title={t('feedback.screenshots')}
          width="wide"
        >
          <Picture
            src={opened}
            alt={t('feedback.screenshots')}
            className="w-full rounded-control"
          />
        </Dialog>
      )}
    </section>
  );
}
