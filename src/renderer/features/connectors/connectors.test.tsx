import { screen } from '@testing-library/react';
import { getDefaultStore } from 'jotai';
import { useState } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { languageChoiceAtom } from '#renderer/platform/locale/language.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { ConnectorDialog } from './form/connector-dialog.tsx';
import { ConnectorCard } from './installed/connector-card.tsx';
import { ImportDialog } from './import/import-dialog.tsx';

it('says which connectors of a file cannot be added, and why', async () => {
  const { user } = await renderScreen(<ImportDialog onClose={() => {}} onSaved={() => {}} />, {
    'mcp.inspectMcpConfigImport': () => ({
      itemCount: 0,
      pendingItemCount: 0,
      items: [],
      unusableItems: [{ serverName: 'crm', reason: 'address-missing' }],
    }),
  });
  await user.click(await screen.findByLabelText('Or paste the text'));
  await user.paste('{"mcpServers": {"crm": {}}}');
  await screen.findByText('None of these connectors can be added.');
  const list = screen.getByRole('region', { name: 'Cannot be added' });
  expect(list.textContent).toContain('crmThe text names neither a program');
});

function ConnectorNames() {
  const { connectors = [] } = useConnectors();
  return connectors.map(({ name, displayName }) => <li key={name}>{displayName}</li>);
}

it('names installed connectors in the language of the interface', async () => {
  const store = getDefaultStore();
  store.set(languageChoiceAtom, 'zh');
  onTestFinished(() => store.set(languageChoiceAtom, 'system'));
  await renderScreen(<ConnectorNames />, {
    // oxlint-disable-next-line require-yield -- the connectors never change
    'mcp.servers': function* () {
      yield [
        { connectorId: '1', name: 'maps', displayName: 'Maps', displayNameZh: '地图' },
        { connectorId: '2', name: 'crm', displayName: 'CRM' },
      ];
    },
  });
  const names = await screen.findAllByRole('listitem');
  expect(names.map(({ textContent }) => textContent)).toEqual(['地图', 'CRM']);
});

it.each([true, false])(
  'switches a connector without its values off or sets it up: %s',
  async (enabled) => {
    const connector = {
      name: 'crm',
      displayName: 'CRM',
      status: 'needs-setup',
      source: 'custom',
      config: { type: 'http' },
      tools: [],
      configurable: true,
      enabled,
    } as unknown as ConnectorState;
    const calls: string[] = [];
    const handler = (name: string) => () => void calls.push(name);
    const { user } = await renderScreen(
      <ConnectorCard
        connector={connector}
        handlers={{
          onEdit: handler('edit'),
          onSetUp: handler('set up'),
          onDiagnose: handler('diagnose'),
          onSwitchedOn: handler('switched on'),
        }}
      />,
      {
        'mcp.setServerEnabled': ({ enabled: next }) => {
          calls.push(`enabled: ${next}`);
          return { success: true };
        },
      },
    );
    const control = screen.getByRole('switch', { name: 'CRM' });
    expect(control.getAttribute('aria-checked')).toBe(String(enabled));
    await user.click(control);
    await expect.poll(() => calls).toEqual([enabled ? 'enabled: false' : 'edit']);
  },
);

it.each([true, false])('offers to change keys only if the connector has some: %s', async (has) => {
  const connector = {
    name: 'crm',
    displayName: 'CRM',
    status: 'connected',
    source: 'market',
    config: { type: 'http' },
    tools: [],
    enabled: true,
    hasParameters: has,
  } as unknown as ConnectorState;
  const handlers = { onEdit() {}, onSetUp() {}, onDiagnose() {}, onSwitchedOn() {} };
  const { user } = await renderScreen(<ConnectorCard connector={connector} handlers={handlers} />);
  await user.click(screen.getByRole('button', { name: 'More options for CRM' }));
  await screen.findByRole('menuitem', { name: 'Reconnect' });
  const item = screen.queryByRole('menuitem', { name: 'Change keys and settings' });
  expect(item !== null).toBe(has);
});

it('says that a header is saved only while the change keeps it', async () => {
  const config = { type: 'http', url: 'http://crm.test/mcp', secretNames: ['Authorization'] };
  const connector = { name: 'crm', displayName: 'CRM', config } as ConnectorState;
  const { user } = await renderScreen(<ConnectorDialog connector={connector} onClose={() => {}} />);
  const savedHeaders = () => screen.queryAllByPlaceholderText('Saved').length;
  expect(savedHeaders()).toBe(1);
  const name = screen.getByDisplayValue('Authorization');
  await user.type(name, '2');
  expect(savedHeaders()).toBe(0);
  await user.type(name, '{Backspace}');
  expect(savedHeaders()).toBe(1);
  const address = screen.getByDisplayValue('http://crm.test/mcp');
  await user.type(address, '/v2');
  expect(savedHeaders()).toBe(1);
  await user.clear(address);
  await user.type(address, 'https://crm.test/mcp');
  expect(savedHeaders()).toBe(0);
});

it('does not lead to an imported connector once the user has cancelled the dialog', async () => {
  const onSaved = vi.fn<() => void>();
  const Screen = () => {
    const [isOpen, setIsOpen] = useState(true);
    return isOpen && <ImportDialog onClose={() => setIsOpen(false)} onSaved={onSaved} />;
  };
  let finish = (): void => {};
  const { user } = await renderScreen(<Screen />, {
    'mcp.inspectMcpConfigImport': () => ({
      itemCount: 1,
      pendingItemCount: 1,
      items: [{ serverName: 'crm', config: { command: 'crm-server' }, targetExists: false }],
      unusableItems: [],
    }),
    'mcp.importMcpConfig': () =>
      new Promise((resolve) => {
        finish = () => resolve({ importedCount: 1 });
      }),
  });
  await user.click(await screen.findByLabelText('Or paste the text'));
  await user.paste('{"mcpServers": {"crm": {"command": "crm"}}}');
  await screen.findByText('crm-server');
  await user.click(screen.getByRole('button', { name: 'Add 1 connector' }));
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  finish();
  await screen.findByText('1 connector added');
  expect(onSaved).not.toHaveBeenCalled();
});
