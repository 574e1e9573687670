import type { Ref } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';

export interface FeatureAnnouncement {
  title: string;
  description: string;
  buttons: readonly { id: string; text: string }[];
}

interface FeatureAnnouncementDialogProps {
  announcement: FeatureAnnouncement;
  labels: { badge: string; highlightTitle: string; imageFallback: string; close: string };
  imageSrc?: string;
  contentRef?: Ref<HTMLDivElement>;
  onClose: () => void;
  onButton: (id: string) => void;
}

/** Presents a new feature, with the actions that the announcement offers. */
export function FeatureAnnouncementDialog(props: FeatureAnnouncementDialogProps) {
  const { announcement, labels, imageSrc, contentRef, onClose, onButton } = props;
  const { title, description, buttons } = announcement;
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={title}
      description={description}
      closeLabel={labels.close}
      footer={buttons.map(({ id, text }, index) => (
        <Button
          key={id}
          kind={index === buttons.length - 1 ? 'primary' : 'secondary'}
          onClick={() => onButton(id)}
        >
          {text}
        </Button>
      ))}
    >
      <div ref={contentRef}>
        <p className="mb-3 flex items-center gap-2 font-medium">
          <span className="rounded-full bg-accent-soft px-2 py-0.5 text-small text-accent">
            {labels.badge}
          </span>
          {labels.highlightTitle}
        </p>
        {imageSrc ? (
          <Picture src={imageSrc} alt={labels.imageFallback} className="w-full rounded-card" />
        ) : (
          <div className="rounded-card bg-sunken px-4 py-10 text-center text-muted">
            {labels.imageFallback}
          </div>
        )}
      </div>
    </Dialog>
  );
}
