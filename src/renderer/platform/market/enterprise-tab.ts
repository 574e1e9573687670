import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { type RefObject, useEffect, useRef } from 'react';
import type { CapabilityKind } from '#shared/skills/enterprise-market.ts';
import { useWindowLayout } from '../workbench/window-layout.ts';
import { useIdentityReading, useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';

/** Returns the organisation's own name for its market, if it has one in this language. */
export function pickEnterpriseMarketLabel(names: unknown, language: string): string | undefined {
  if (typeof names !== 'object' || names === null) return undefined;
  const wanted = language.trim().toLowerCase();
  const texts = Object.entries(names).flatMap(([key, text]) =>
    typeof text === 'string' && text.trim() ? [{ key: key.toLowerCase(), text: text.trim() }] : [],
  );
  const family = ['zh', 'en'].find((prefix) => wanted.startsWith(prefix));
  const found =
    texts.find(({ key }) => key === wanted) ??
    (family && texts.find(({ key }) => key.startsWith(family)));
  return found ? found.text : undefined;
}

interface EnterpriseTabOptions<Tab extends string> {
  enterpriseVisible: boolean;
  serverPriorityEnabled: boolean;
  enterpriseTab: Tab;
  /** Becomes true once the screen has chosen its first tab, so that the user's choice stays. */
  settledRef: RefObject<boolean>;
  setActiveTab: (tab: Tab) => void;
}

/** Returns the `settledRef` for `useEnterpriseTabFirst`. It is set once the user has opened a tab or an item. */
export function useSettledRef(hasOpened: boolean): RefObject<boolean> {
  const settledRef = useRef(hasOpened);
  useEffect(() => {
    if (hasOpened) settledRef.current = true;
  }, [hasOpened]);
  return settledRef;
}

/** Opens the organisation's tab first, once, if it has priority. */
export function useEnterpriseTabFirst<Tab extends string>(options: EnterpriseTabOptions<Tab>) {
  const { enterpriseVisible, serverPriorityEnabled, enterpriseTab, settledRef, setActiveTab } =
    options;
  useEffect(() => {
    if (!enterpriseVisible || !serverPriorityEnabled || settledRef.current) return;
    settledRef.current = true;
    setActiveTab(enterpriseTab);
  }, [enterpriseVisible, serverPriorityEnabled, enterpriseTab, settledRef, setActiveTab]);
}

export interface EnterpriseEntry {
  /** Whether the organisation has a market for this account. */
  isVisible: boolean;
  /** Whether its tab comes before the public market's. */
  isFirst: boolean;
  label?: string;
  isMarketVisible: boolean;
  canUpload: boolean;
  canSubmit: boolean;
  isPending: boolean;
}

const contentTypes = { skill: 'skills', plugin: 'plugins', connector: 'connectors' } as const;

/** Returns what the organisation offers and allows on the screen of one kind of resource. */
export function useEnterpriseEntry(kind: CapabilityKind): EnterpriseEntry {
  const { marketplace } = useRpc();
  const language = useAtomValue(languageAtom);
  const profile = useWindowLayout()?.markets;
  const reading = useIdentityReading();
  // Members see the tab at once, because the others would move when it appears.
  const isExpected = reading.kind === 'known' && reading.account.isBiz;
  const bootstrap = useQuery(
    marketplace.enterpriseBootstrap.queryOptions({ contentType: contentTypes[kind] }),
  );
  const settings = useQuery(marketplace.capabilitySettings.queryOptions());
  const entry = settings.data?.[kind];
  return {
    isVisible: bootstrap.data?.eligible ?? (bootstrap.isPending && isExpected),
    isFirst: entry?.customEntryPriorityEnabled === true || profile?.isEnterpriseFirst === true,
    label: pickEnterpriseMarketLabel(entry?.customEntryNameI18n, language),
    // Without an answer, the public market stays reachable.
    isMarketVisible: entry?.publicMarketVisible ?? true,
    canUpload: profile?.alwaysAllowedUploads[kind] || (entry?.personalUploadEnabled ?? true),
    canSubmit: entry?.teamSubmissionEnabled ?? false,
    isPending: bootstrap.isPending || settings.isPending,
  };
}
