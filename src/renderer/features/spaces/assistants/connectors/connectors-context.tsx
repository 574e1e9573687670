import type { QueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, use, useMemo } from 'react';
import type { PanelLocale } from '../panel-context.tsx';
import type { SpaceConnectors } from './use-space-connectors.ts';

interface ConnectorsContextValue {
  connectors: SpaceConnectors;
  queryClient: QueryClient;
  locale: PanelLocale;
}

const ConnectorsContext = createContext<ConnectorsContextValue | undefined>(undefined);

/** Gives the views of connectors what they need to list and authorise them. */
export function SpaceConnectorsProvider({
  connectors,
  queryClient,
  locale,
  children,
}: ConnectorsContextValue & { children: ReactNode }) {
  const value = useMemo(
    () => ({ connectors, queryClient, locale }),
    [connectors, queryClient, locale],
  );
  return <ConnectorsContext value={value}>{children}</ConnectorsContext>;
}

export function useConnectorsContext(): ConnectorsContextValue {
  const value = use(ConnectorsContext);
  if (!value) throw new Error('This is drawn where assistants have no connectors');
  return value;
}
