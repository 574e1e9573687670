import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;
const origin = 'https://sign-on.nuvikwork.test';

const configure = (value: unknown) =>
  device.control('configuration', { namespace: 'client-config', key: 'web-sign-on', value });

/** Offers a workbench whose page shows the site in a frame. */
function offerWorkbench(): void {
  const manifest = {
    id: 'test.account-desk',
    name: 'Account desk',
    version: '1.0.0',
    allowedOrigins: [origin],
    authenticatedFrames: [{ sessionOrigin: origin, bootstrapUrl: `${origin}/session` }],
    ui: { entry: 'index.html', resourceUris: ['ui://account-desk/account'] },
  };
  const page = `<!doctype html><title>Account</title><iframe src="${origin}/"></iframe>
    <script>parent.postMessage({ type: '__mcpAppReady' }, '*')</script>`;
  const files = { 'manifest.json': JSON.stringify(manifest), 'index.html': page };
  device.writeServiceFiles('workbenches/account-desk', files);
}

it('opens a site of the organisation signed in, in a tab and in the page of a workbench', async () => {
  const { page } = person;
  await configure({ allowed_origins: [origin], sites: [{ web_origin: origin }] });
  const text = `It is on [your account page](${origin}/).`;
  await device.control('answers', [{ text }]);
  await person.startTask('Who am I?');
  await page.getByRole('link', { name: 'your account page' }).click();
  const panel = page.getByRole('region', { name: 'Panel' });
  await panel.getByRole('tab', { name: /^Signed in as / }).waitFor({ timeout: 60_000 });

  offerWorkbench();
  await person.openView('Apps');
  await page.getByText('Task apps', { exact: true }).click();
  await person.button('Install Account desk').click();
  await person.sees(/^It exchanges data with these websites: sign-on\.nuvikwork\.test/);
  await person.button('Install').click();
  await person.button('Use Account desk in a new task').click();
  await device.control('answers', [{ text: 'Here it is' }]);
  await person.composer.fill('Show me my account');
  await person.composer.press('Enter');
  await person.sees('Here it is');
  const view = page.frameLocator('iframe[title="Account desk"]:visible').frameLocator('iframe');
  const site = view.frameLocator('iframe');
  await expect.poll(() => site.locator('p').textContent()).toMatch(/^Signed in as /);
});
