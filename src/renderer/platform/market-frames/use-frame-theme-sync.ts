import { useAtomValue } from 'jotai';
import { type RefObject, useEffect, useRef } from 'react';
import { getThemeFamily } from '#shared/market-bridge/theme-family.ts';
import { languageAtom } from '../locale/language.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';
import type { MarketBridge } from './market-bridge.ts';

type Announcer = Pick<MarketBridge, 'isDisposed' | 'send'>;

/** Tells the framed page when the theme or the language changes. Its address carries the first values. */
export function useFrameThemeSync(bridge: RefObject<Announcer | null>) {
  const theme = getThemeFamily(useAtomValue(resolvedThemeAtom));
  const language = useAtomValue(languageAtom);
  const announced = useRef({ theme, language });
  useEffect(() => {
    const { current } = bridge;
    if (!current || current.isDisposed) return;
    if (announced.current.theme !== theme) {
      announced.current.theme = theme;
      current.send('page.themeChanged', { theme });
    }
    if (announced.current.language !== language) {
      announced.current.language = language;
      current.send('page.languageChanged', { language });
    }
  }, [bridge, theme, language]);
  return { theme, language };
}
