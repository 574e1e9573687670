import { useAtomValue } from 'jotai';
import { languageAtom } from '../locale/language.ts';

/** Returns a function that chooses between an English and a Chinese text, of which either may be missing. */
export function useLocalized(): (
  english: string | null | undefined,
  chinese: string | null | undefined,
) => string {
  const language = useAtomValue(languageAtom);
  return (english, chinese) => (language === 'zh' ? chinese || english : english || chinese) ?? '';
}
