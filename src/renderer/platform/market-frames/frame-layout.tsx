import type { ReactNode } from 'react';
import { Button } from '../design/button.tsx';
import { Spinner } from '../design/spinner.tsx';
import { EmptyState } from '../design/states.tsx';
import { CircleAlert } from 'lucide-react';
import { t } from '../locale/t.ts';
import type { MarketFrameState } from './use-market-frame.ts';

interface FrameLayoutProps {
  state: MarketFrameState;
  title: string;
  colorScheme?: 'light' | 'dark';
}

/** Shows a market page, or why it cannot be shown. The frame exists while it loads, behind the loading state. */
export function FrameLayout({ state, title, colorScheme }: FrameLayoutProps) {
  const { iframeUrl, loading, iframeError, marketAuthFailed, handleRetry } = state;
  const status = marketAuthFailed ? (
    <EmptyState
      icon={CircleAlert}
      title={t('market.frame.signInFailed.title')}
      text={t('market.frame.signInFailed.text')}
    >
      <Button onClick={handleRetry}>{t('common.retry')}</Button>
    </EmptyState>
  ) : iframeError ? (
    <EmptyState
      icon={CircleAlert}
      title={t('enterpriseMarketLoadError.title')}
      text={t('enterpriseMarketLoadError.description')}
    >
      <Button onClick={handleRetry}>{t('enterpriseMarketLoadError.retry')}</Button>
    </EmptyState>
  ) : (
    (loading || !iframeUrl) && <Loading />
  );
  return (
    <div className="relative h-[max(24rem,calc(100dvh-14rem))]">
      {status && <div className="absolute inset-0 flex bg-canvas">{status}</div>}
      {iframeUrl && (
        <iframe
          key={state.iframeKey}
          ref={state.iframeRef}
          src={iframeUrl}
          title={title}
          sandbox="allow-scripts allow-same-origin allow-popups allow-forms allow-top-navigation-to-custom-protocols"
          className="size-full rounded-card border-0"
          style={colorScheme && { colorScheme }}
          onLoad={state.handleIframeLoad}
          onError={state.handleIframeError}
        />
      )}
    </div>
  );
}

function Loading(): ReactNode {
  return (
    <p role="status" className="m-auto flex items-center gap-2 text-muted">
      <Spinner />
      {t('skills.loading')}
    </p>
  );
}
