import { screen } from '@testing-library/react';
import { Provider } from 'jotai';
import { Clock } from 'lucide-react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { contributionRegistry } from '../workbench/contributions.ts';
import { Composer } from './composer.tsx';

it('offers contributed items in the slash, mention and plus menus', async () => {
  localStorage.clear();
  const run = vi.fn<() => void>();
  const mention = { label: '@diary', token: '@[connector:diary]' };
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      composerSections: [
        {
          id: 'commands',
          title: 'search.commands',
          icon: Clock,
          menus: ['slash'],
          useItems: () => [
            { icon: Clock, name: 'Clear', run: () => {} },
            { icon: Clock, name: 'Schedule', run },
          ],
        },
        {
          id: 'connectors',
          title: 'connectors.title',
          icon: Clock,
          menus: ['mention', 'plus'],
          useItems: () => [{ icon: Clock, name: 'Diary', skillNames: ['diary'], mention }],
        },
      ],
    }),
  );
  const { user } = await renderScreen(
    <Provider>
      <Composer
        conversation="test"
        placeholder=""
        onSend={async () => {}}
        onUpload={() => new Promise(() => {})}
      />
    </Provider>,
    {
      'skills.list': () =>
        ['diary', 'diagrams'].map((name) => ({
          name,
          description: '',
          disabled: false,
          userInvocable: true,
        })),
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, '/');
  expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual([
    'Clear',
    'Schedule',
  ]);
  await user.keyboard('sch{Enter}');
  expect(run).toHaveBeenCalledOnce();
  expect(box.value).toBe('');

  await user.keyboard('Look in');
  await user.click(screen.getByRole('button', { name: 'Attach files and more' }));
  await user.keyboard('{End}{ArrowUp}{ArrowRight}{Enter}');
  expect(box.value).toBe('Look in @diary ');

  // The skill that comes with an item is not offered beside it.
  await user.type(box, 'and @dia');
  await screen.findByRole('option', { name: /diagrams/ });
  expect(screen.getAllByRole('option')).toHaveLength(2);
  await user.keyboard('{Enter}');
  expect(box.value).toBe('Look in @diary and @diary ');
});
