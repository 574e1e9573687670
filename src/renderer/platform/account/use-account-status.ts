import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { languageAtom } from '../locale/language.ts';
import { useIdentityReading, useRpc } from '../identity/page-context.ts';

const freshMs = 5 * 60_000;

/** Returns the language of plan names for an interface language. Other Chinese variants count as "zh". */
export function toPlanNameLanguage(language: string): 'zh' | 'zh-TW' | 'en' {
  if (language === 'zh-HK' || language === 'zh-TW') return 'zh-TW';
  return language.startsWith('zh') ? 'zh' : 'en';
}

/** Reads the account with its plan. The language is part of the query's key, so a change reads it again. */
export function useAccountStatus({ enabled = true } = {}) {
  const reading = useIdentityReading();
  const planNameLanguage = toPlanNameLanguage(useAtomValue(languageAtom));
  const account = reading.kind === 'known' ? reading.account : undefined;
  const isPersonalVersion = account?.isPersonalVersion ?? !account?.isBiz;
  return useQuery({
    ...useRpc().auth.status.queryOptions(isPersonalVersion ? { planNameLanguage } : undefined),
    enabled,
    staleTime: freshMs,
    refetchOnWindowFocus: false,
    refetchOnMount: isPersonalVersion ? 'always' : true,
  });
}
