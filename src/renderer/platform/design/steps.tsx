import { ExternalLink } from 'lucide-react';
import type { ReactNode } from 'react';
import { openExternal } from './open-external.ts';
import { Button } from './button.tsx';
import { CopyButton } from './copy-button.tsx';

/** Explains something that the user does elsewhere, as a numbered list of `Step`s. */
export function Steps({ children }: { children: ReactNode }) {
  return <ol className="flex flex-col gap-5 [counter-reset:step]">{children}</ol>;
}

interface StepProps {
  text: string;
  /** A page that opens in the user's own browser. */
  link?: { label: string; url: string };
  /** What the step needs, such as values to copy or fields to fill in. */
  children?: ReactNode;
}

export function Step({ text, link, children }: StepProps) {
  return (
    <li className="flex gap-3 [counter-increment:step]">
      <span
        aria-hidden
        className="flex size-6 shrink-0 items-center justify-center rounded-full bg-sunken text-small font-medium before:content-[counter(step)]"
      />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-2 pt-0.5">
        <p className="max-w-prose">{text}</p>
        {link && (
          <Button size="small" icon={ExternalLink} onClick={() => void openExternal(link.url)}>
            {link.label}
          </Button>
        )}
        {children}
      </div>
    </li>
  );
}

/** Shows values that the user enters elsewhere. They are copied one below the other. */
export function CopiedValue({ values, label }: { values: readonly string[]; label?: string }) {
  return (
    <div className="flex max-w-full items-start gap-1">
      <code className="selectable max-w-prose min-w-0 rounded-control bg-sunken px-2 py-1 text-small break-words">
        {values.join(', ')}
      </code>
      <CopyButton text={() => values.join('\n')} label={label} />
    </div>
  );
}
