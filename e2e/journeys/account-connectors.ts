import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import {
  GoogleStandIn,
  standInAccount as googleAccount,
} from '#main/lib/app-connectors/google-worker/test/google-stand-in.ts';
import {
  MicrosoftStandIn,
  standInAccount as microsoftAccount,
} from '#main/lib/app-connectors/microsoft-365-worker/test/microsoft-stand-in.ts';
import { generateAdaptorToolName } from '#main/lib/mcp/gateway/tool-registry.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { directAgent } from '../direct-agent.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// Somebody sets up their accounts on the Connectors page. Stand-ins on this machine take the services' places.

const google = await GoogleStandIn.start();
const microsoft = await MicrosoftStandIn.start();
afterAll(async () => {
  microsoft.close();
  await google.close();
});

const person = meetPerson();
const { device } = person;
Object.assign(device.variables, {
  NUVIKWORK_GOOGLE_ORIGIN: google.origin,
  NUVIKWORK_MICROSOFT_ORIGIN: microsoft.origin,
});
const { arrange, startTask } = directAgent(person);
const expectScreen = expectScreenOf(person);

beforeAll(async () => {
  await person.page.setViewportSize(wide);
  // Even an agent that may do everything asks before it tells other people something.
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
});

const listWorkers = () =>
  device.processes().filter(({ command }) => command.includes('connector-worker.js'));

async function openConnector(name: string): Promise<void> {
  await person.openView('Connectors');
  await person.page.getByRole('button', { name: new RegExp(`^${name}`) }).click();
  await person.page.getByRole('article', { name }).waitFor();
}

/** Makes the agent invite somebody, and agrees after a look at what the card shows. */
async function bookMeeting(connector: string, tool: string, meeting: object): Promise<void> {
  await startTask(`Work with ${connector}`);
  const toolName = generateAdaptorToolName({ name: connector }, tool);
  const name = `${builtinToolPrefix}nuvikwork_mcp_tool_call`;
  await arrange(
    { match: 'Book it', toolCalls: [{ name, input: { toolName, arguments: meeting } }] },
    { match: 'tool_result', text: `Booked with ${connector}` },
  );
  await person.say('Book it');
  const card = person.page.getByRole('alertdialog');
  await card.getByText('wang@example.com').waitFor();
  await card.getByText(/预算讨论[^]*2026-12-28 10:00/).waitFor();
  await expectScreen(`${connector}-meeting`);
  await person.button('Approve').click();
  await person.sees(`Booked with ${connector}`);
}

async function restart(): Promise<void> {
  await device.quit();
  await device.startApplication();
  await person.page.setViewportSize(wide);
}

it('sets up Google, stays signed in over a restart, and leaves no worker after the sign-out', async () => {
  await openConnector('Google Workspace');
  expect(listWorkers()).toEqual([]);
  await expectScreen('google-set-up');
  await person.page.getByLabel('Client ID').fill('42-abc.apps.googleusercontent.com');
  await person.page.getByLabel('Client secret').fill('GOCSPX-secret');
  await person.page.keyboard.press('Enter');
  await person.button('Sign in').waitFor();
  // The next step has the focus.
  await person.page.keyboard.press('Enter');
  await person.page.getByRole('switch', { name: 'Gmail' }).waitFor();
  await expectScreen('google-signed-in');
  await bookMeeting('Google', 'calendar_create_event', {
    summary: '预算讨论',
    start: '2026-12-28T10:00',
    end: '2026-12-28T11:00',
    attendees: ['wang@example.com'],
  });

  await restart();
  await openConnector('Google Workspace');
  await person.page.getByText(googleAccount).first().waitFor();
  await expect.poll(listWorkers).toHaveLength(1);
  await person.button('Sign out').click();
  await person.button('Sign in').waitFor();
  await expect.poll(listWorkers).toEqual([]);
}, 120_000);

/** Makes Microsoft ask the user, and returns a function that answers there. */
function askAtMicrosoft(): (choice: 'Accept' | 'Cancel') => Promise<void> {
  microsoft.intercept = ({ path, query }) => {
    if (!path.endsWith('/authorize')) return undefined;
    const { code, state } = microsoft.authorize(`${microsoft.origin}/?${query}`);
    const toLink = (text: string, answer: object): string => {
      const target = new URL(query.get('redirect_uri')!);
      target.search = new URLSearchParams({ ...answer, state }).toString();
      return `<a href="${target.href.replaceAll('&', '&amp;')}">${text}</a>`;
    };
    const refusal = { error: 'access_denied', error_description: 'AADSTS65004: User declined' };
    const body = `<title>Microsoft</title>${toLink('Accept', { code })} ${toLink('Cancel', refusal)}`;
    return { headers: { 'Content-Type': 'text/html' }, body };
  };
  return async (choice) => {
    const page = await vi.waitUntil(findSignInPage, { timeout: 60_000 });
    await page.getByRole('link', { name: choice }).click();
    await page.waitForURL(/localhost/);
    await page.close();
  };
}

function findSignInPage() {
  const contexts = person.page.context().browser()!.contexts();
  const pages = contexts.flatMap((context) => context.pages());
  return pages.find((page) => page.url().startsWith(microsoft.origin));
}

it('sets up Microsoft 365 for an organisation, and says why a sign-in fails', async () => {
  const answer = askAtMicrosoft();
  await openConnector('Microsoft 365');
  await person.page.getByRole('radio', { name: 'Work or school account', exact: true }).click();
  const id = '1b2c3d4e-0000-4000-8000-000000000001';
  await person.page.getByLabel('Client ID').fill(id);
  await person.page.getByLabel('Directory (tenant) ID').fill(id);
  await person.button('Save and continue').click();
  await person.sees(/^Copy the directory ID/);
  await expectScreen('microsoft-set-up');
  await person.page.getByLabel('Directory (tenant) ID').fill('contoso.example');
  await person.button('Save and continue').click();

  await person.button('Sign in').click();
  await person.button('Open the page again').waitFor();
  await expectScreen('microsoft-waiting');
  await answer('Cancel');
  await person.sees('The sign-in failed: AADSTS65004: User declined');
  await expectScreen('microsoft-refused');
  await person.button('Sign in').click();
  await vi.waitUntil(findSignInPage, { timeout: 60_000 });
  await person.button('Cancel sign-in').click();
  await person.sees('The sign-in was cancelled or took too long.');
  await findSignInPage()!.close();
  await person.button('Sign in').click();
  await answer('Accept');
  await person.page.getByText(microsoftAccount).first().waitFor();
  await person.page.getByRole('switch', { name: 'Teams' }).waitFor();
  await expectScreen('microsoft-signed-in');
  await bookMeeting('Microsoft365', 'ms_calendar_create_event', {
    subject: '预算讨论',
    start: '2026-12-28T10:00',
    end: '2026-12-28T11:00',
    attendees: ['wang@example.com'],
  });

  await person.openView('Connectors');
  await person.page.getByText(microsoftAccount).waitFor();
  await expectScreen('connectors-with-accounts');
  await openConnector('Microsoft 365');
  await person.button('Remove Microsoft 365').click();
  await person.button('Remove').click();
  await person.button('Save and continue').waitFor();
  await expect.poll(listWorkers).toEqual([]);
}, 120_000);
