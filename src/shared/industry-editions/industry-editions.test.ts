import { expect, it } from 'vitest';
import { encodeProfilePatch, type PreferenceChange } from './preferences.ts';
import { resolveIndustryEditionIdentity, resolveIndustryEditionSelection } from './selection.ts';

const edition = (industryCode: string) => ({
  industryCode,
  name: { default: '', zhHans: '', zhHant: '' },
});

it.each([
  ['legal', 'legal'],
  ['shop', 'standard'],
  ['gone', 'standard'],
])('never offers a denied edition, and for the server’s %s selects %s', (code, selected) => {
  const { options, selectedIndustryCode } = resolveIndustryEditionSelection({
    availableEditions: ['shop', 'standard', 'legal', 'legal'].map(edition),
    workbenches: [
      { metadata: edition('standard'), access: { isAllowed: true } },
      { metadata: edition('shop'), access: { isAllowed: false } },
    ],
    defaultIndustryCode: code,
    activeMode: { code: 'standard', defaultCode: 'standard' },
  });
  expect(options.map(({ industryCode }) => industryCode)).toEqual(['standard', 'legal']);
  expect(selectedIndustryCode).toBe(selected);
});

it.each([
  [['a', 'b'], ['a'], 'b', false],
  [[], ['a'], 'a', true],
  [['gone'], ['a', 'b'], undefined, true],
  [undefined, [], undefined, false],
])('with the roles %j saved and %j as defaults uses %s', (saved, defaults, role, mustChoose) => {
  const ids: string[] = defaults;
  expect(
    resolveIndustryEditionIdentity({
      industryCode: 'legal',
      identities: ['a', 'b'].map((id) => ({ identityTypeId: id, isDefault: ids.includes(id) })),
      preferences: saved && { identityTypeIdsByIndustry: { legal: saved } },
    }),
  ).toMatchObject({ selectedIdentityTypeId: role, requiresSelection: mustChoose });
});

it.each<[PreferenceChange, RegExp]>([
  [{ identityTypeIdsByIndustry: {} }, /must not be empty/],
  [{ identityTypeIdsByIndustry: { legal: [] } }, /too_small/],
  [{ identityTypeIdsByIndustry: { legal: ['a', 'a'] } }, /twice/],
  [{ preferredIndustryCode: 'a/b' }, /invalid_format/],
])('refuses the change %j', (change, problem) => {
  expect(() => encodeProfilePatch(change)).toThrow(problem);
});
