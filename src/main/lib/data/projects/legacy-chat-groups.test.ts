import { expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import { ensureSidebarChatGroupForWorkspaceMode as ensureGroup } from './legacy-chat-groups.ts';

const storedGroups = () => readStoredSetting('sidebarChatGroups');

it('recolours the design group only once, and adds the group of a new mode', () => {
  openTestDatabase();
  const blue = { id: 'design', color: 'blue' };
  writeStoredSetting('sidebarChatGroups', [{ ...blue, name: 'Design' }, 'damaged']);
  expect(ensureGroup('design')).toBe('design');
  expect(storedGroups()).toContainEqual({ id: 'design', color: 'purple' });

  writeStoredSetting('sidebarChatGroups', [blue]);
  expect([ensureGroup('design'), ensureGroup('legal'), ensureGroup(null)]).toEqual([
    'design',
    'legal',
    null,
  ]);
  expect(storedGroups()).toEqual(
    expect.arrayContaining([blue, { id: 'legal', color: 'gray', name: 'Legal' }]),
  );
});
