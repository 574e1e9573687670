import { useQuery } from '@tanstack/react-query';
import { atom, useAtom } from 'jotai';
import { useEffect } from 'react';
import { useRpc } from '../identity/page-context.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useConnectorPages } from './connector-pages.ts';
import { useIndustryCode } from './industry.ts';
import { useSettledText } from './use-settled-text.ts';

/** The kinds of add-ons that have a market. Each is the type of its main view. */
const searchedKinds = ['connectors', 'office-apps', 'skills', 'plugins'] as const;
type SearchedKind = (typeof searchedKinds)[number];

const pageSize = 30;

const searchAtom = atom('');

/** Returns the text that all pages for add-ons search for. It is cleared when the user leaves them. */
export function useAddOnSearch(): [string, (text: string) => void] {
  const [search, setSearch] = useAtom(searchAtom);
  useEffect(() => () => leave(setSearch), [setSearch]);
  return [search, setSearch];
}

function leave(setSearch: (text: string) => void): void {
  const { type } = mainNavigation.getCurrent();
  if (!searchedKinds.some((kind) => kind === type)) setSearch('');
}

/** Returns how many add-ons of each kind match the search, except for the kind that the page lists anyway. */
export function useMatchCounts(shown: string | undefined): Partial<Record<SearchedKind, string>> {
  const { mcp, apps, skills, plugins } = useRpc();
  const [search] = useAtom(searchAtom);
  const keyword = useSettledText(search);
  const industryCode = useIndustryCode();
  const input = { keyword, industryCode, page: 1, pageSize };
  const isAsked = (kind: SearchedKind) => ({ enabled: keyword !== undefined && kind !== shown });
  const ownConnectors = useConnectorPages(keyword).length;
  const catalog = useQuery({
    ...mcp.listPublicConnectorCatalog.queryOptions({ query: { keyword } }),
    ...isAsked('connectors'),
  }).data;
  const counts = {
    connectors: catalog && catalog.servers.length + catalog.cliCards.length + ownConnectors,
    'office-apps': useQuery({
      ...apps.listMarket.queryOptions({ query: keyword }),
      ...isAsked('office-apps'),
    }).data?.items.length,
    skills: useQuery({ ...skills.listMarket.queryOptions(input), ...isAsked('skills') }).data
      ?.skills.length,
    plugins: useQuery({
      ...plugins.listMarketPaginated.queryOptions(input),
      ...isAsked('plugins'),
    }).data?.plugins.length,
  };
  if (keyword === undefined) return {};
  const toLabel = (count: number): string => (count < pageSize ? String(count) : `${pageSize}+`);
  return Object.fromEntries(
    searchedKinds.flatMap((kind) => {
      const count = counts[kind];
      return kind === shown || count === undefined ? [] : [[kind, toLabel(count)]];
    }),
  );
}
