import { expect, test } from 'vitest';
import { parseListingPreview, parseSkillDetail } from './market-records.ts';

test('reads what the market says about a skill, and refuses malformed records', () => {
  const skill = { id: ' a ', name: 'tips', name_cn: '提示', package_status: '', author: null };
  expect(parseSkillDetail(skill)).toEqual({ id: 'a', name: 'tips', displayName: '提示' });
  expect(() => parseSkillDetail({ id: 7 })).toThrow('PUBLIC_SKILL_RECORD_INVALID');
  const listing = { display_name: 'Tips', category: { code: 'writing' } };
  expect(parseListingPreview(listing)).toEqual({ displayName: 'Tips', categoryCode: 'writing' });
  expect(parseListingPreview({})).toEqual({});
  for (const category of ['writing', { code: 7 }]) {
    expect(() => parseListingPreview({ category })).toThrow('PUBLIC_SKILL_RECORD_INVALID');
  }
});
