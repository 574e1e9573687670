import { expect, test } from 'vitest';
import { appendToolDescriptions, renderComposioApplications } from './model-texts.ts';

test('long lists end with the truncation marker and keep their lines whole', () => {
  const names = Array.from({ length: 500 }, (_, index) => `connector__tool_number_${index}`);
  const description = appendToolDescriptions('Searches.', names);
  expect(description.length).toBeLessThanOrEqual(6000);
  expect(description).toMatch(/\nconnector__tool_number_\d+\n…$/);
  expect(appendToolDescriptions(description, names)).toBe(description);

  const applications = names.map((id) => ({ id, displayName: 'a\n'.repeat(200) }));
  const lines = renderComposioApplications(applications).split('\n').slice(3);
  expect(lines.pop()).toBe('…');
  for (const line of lines) expect(JSON.parse(line).displayName).toHaveLength(120);
  expect(renderComposioApplications([])).toMatch(/authorization:\n\[\]$/);
});
