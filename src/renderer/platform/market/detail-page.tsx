import { ArrowLeft, type LucideIcon } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../design/button.tsx';
import { useFocusAfterwards } from '../design/dialog-content.tsx';
import { t } from '../locale/t.ts';
import { StackedIcon } from './stacked-icon.tsx';

interface DetailPageProps {
  title: string;
  icon: LucideIcon;
  iconUrl?: string;
  /** Short facts below the title, such as the provider and the version. */
  facts: readonly (string | null | undefined)[];
  /** Buttons beside the title, with the main one last. */
  actions?: ReactNode;
  onBack: () => void;
  children: ReactNode;
}

/** Describes one skill or plugin to its user. */
export function DetailPage(props: DetailPageProps) {
  const { title, icon, iconUrl, facts, actions, onBack, children } = props;
  const page = useRef<HTMLElement>(null);
  // The card or button that has opened the page is hidden or gone, and the focus with it.
  useEffect(() => {
    const focused = document.activeElement;
    if (focused === document.body || focused?.closest('[hidden]'))
      page.current?.focus({ preventScroll: true });
  }, []);
  useFocusAfterwards();
  return (
    <article ref={page} tabIndex={-1} aria-label={title} className="outline-none">
      <Button kind="quiet" size="small" icon={ArrowLeft} className="mb-4 -ml-2.5" onClick={onBack}>
        {t('skills.detail.back')}
      </Button>
      <header className="mb-6 flex flex-wrap items-center gap-x-4 gap-y-3">
        <StackedIcon url={iconUrl} fallback={icon} />
        <div className="min-w-48 flex-1">
          <h2 className="text-heading font-semibold wrap-anywhere">{title}</h2>
          <p className="text-small text-muted first-letter:uppercase">
            {facts.filter(Boolean).join(' · ')}
          </p>
        </div>
        <div className="flex flex-wrap items-center gap-2">{actions}</div>
      </header>
      {children}
    </article>
  );
}

interface DetailSectionProps {
  title: string;
  /** A sentence below the title. */
  text?: string;
  children?: ReactNode;
}

export function DetailSection({ title, text, children }: DetailSectionProps) {
  return (
    <section aria-label={title} className="mb-8">
      <h3 className="mb-1 font-medium">{title}</h3>
      {text && <p className="mb-2 max-w-prose text-muted">{text}</p>}
      {children}
    </section>
  );
}

/** A long text that is folded away until somebody wants to read it. */
export function FoldedSection({ title, children }: Omit<DetailSectionProps, 'text'>) {
  return (
    <details className="mb-8 rounded-card border border-line bg-raised open:pb-4">
      <summary className="rounded-card px-4 py-2.5 font-medium hover:bg-hover">{title}</summary>
      <div className="border-t border-line px-4 pt-3">{children}</div>
    </details>
  );
}
