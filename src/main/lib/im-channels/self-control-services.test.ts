import { expect, test } from 'vitest';
import { nameAdmitted } from './self-control-services.ts';

test.each([
  ['direct', 'Ann'],
  ['group', 'everybody in the group “Ann”'],
] as const)('whoever has a request in a %s conversation is admitted as "%s"', (type, name) => {
  expect(nameAdmitted({ conversationType: type, conversationName: 'Ann' })).toBe(name);
});
