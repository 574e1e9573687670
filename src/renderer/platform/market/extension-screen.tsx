import type { ReactNode } from 'react';
import { t } from '../locale/t.ts';
import { MainHeader } from '../workbench/main-header.tsx';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { MarketIconGradient } from './stacked-icon.tsx';

const kinds = [
  { type: 'skills', title: 'skills.title' },
  { type: 'plugins', title: 'plugins.title' },
] as const;

interface ExtensionScreenProps {
  kind: (typeof kinds)[number]['type'];
  children: ReactNode;
}

/** The frame of the skill and plugin screens, with the switch between them. */
export function ExtensionScreen({ kind, children }: ExtensionScreenProps) {
  return (
    <>
      <MainHeader title={t('extensions.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <div className="mx-auto w-full max-w-4xl px-6 pt-2 pb-8">
          <MarketIconGradient />
          <nav
            aria-label={t('extensions.kind')}
            className="mb-4 inline-flex gap-0.5 rounded-control bg-sunken p-0.5"
          >
            {kinds.map(({ type, title }) => (
              <button
                key={type}
                type="button"
                {...(type === kind && { 'aria-current': 'page' })}
                className="h-7 rounded-[6px] px-3 text-muted transition-colors hover:text-ink aria-[current=page]:bg-raised aria-[current=page]:font-medium aria-[current=page]:text-ink aria-[current=page]:shadow-[0_0_0_1px_var(--line)]"
                onClick={() => mainNavigation.navigate({ type })}
              >
                {t(title)}
              </button>
            ))}
          </nav>
          {children}
        </div>
      </div>
    </>
  );
}
