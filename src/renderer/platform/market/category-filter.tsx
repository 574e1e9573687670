import { useAtomValue } from 'jotai';
import type { MarketCategory } from '#shared/mcp/market.ts';
import { languageAtom } from '../locale/language.ts';
import { t } from '../locale/t.ts';
import { CategoryBar } from './category-bar.tsx';
import { describeCategory } from './category-label.ts';

interface CategoryFilterProps {
  categories: readonly MarketCategory[] | undefined;
  /** The code of the chosen category, or `allCategories`. */
  value: string;
  onChange: (code: string) => void;
}

export const allCategories = '';

/** Offers the categories of a market that have items. */
export function CategoryFilter({ categories = [], value, onChange }: CategoryFilterProps) {
  const language = useAtomValue(languageAtom);
  const offered = categories
    .filter(({ itemCount }) => itemCount !== 0)
    .map((category) => ({ id: category.code, label: describeCategory(category, language) }));
  if (offered.length < 2) return null;
  return (
    <CategoryBar
      label={t('market.categories')}
      categories={[{ id: allCategories, label: t('market.all') }, ...offered]}
      value={value}
      onChange={onChange}
    />
  );
}
