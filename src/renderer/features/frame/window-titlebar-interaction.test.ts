import { expect, it } from 'vitest';
import { WindowTitlebarInteraction } from './window-titlebar-interaction.ts';

it('is active while at least one part of the page interacts with the title bar', () => {
  const interaction = new WindowTitlebarInteraction();
  const heard: boolean[] = [];
  const unsubscribe = interaction.subscribe(() => heard.push(interaction.getSnapshot()));
  const [first, second] = [interaction.acquire(), interaction.acquire()];
  first();
  first();
  expect(heard).toEqual([true]);
  second();
  unsubscribe();
  interaction.acquire();
  expect([heard, interaction.getSnapshot()]).toEqual([[true, false], true]);
});
