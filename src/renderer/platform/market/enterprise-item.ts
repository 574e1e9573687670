import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { toReadableName } from '../skills/skill-list.ts';
import { useLocalized } from './localized.ts';

type NamedItem = Pick<EnterpriseMarketItem, 'id'> & Partial<EnterpriseMarketItem>;

/** Fills in what the market has left out of an item's details. */
export function completeEnterpriseItem(item: NamedItem, title: string): EnterpriseMarketItem {
  const { name = title, displayName = name, description = '', version = '' } = item;
  const { collectionId = '' } = item;
  return { ...item, name, displayName, description, version, collectionId, source: 'enterprise' };
}

/** Returns a function that names and describes an item in the language of the interface. */
export function usePresentEnterpriseItem() {
  const localized = useLocalized();
  return ({ displayName, displayNameEn, description, descriptionEn }: EnterpriseMarketItem) => ({
    title: toReadableName(localized(displayNameEn ?? displayName, displayName)),
    text: localized(descriptionEn ?? description, description),
  });
}
