import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// Visits the sites of partners, which are hidden until a deployment names them. A site of the local services takes their place.

const person = meetPerson();
const expectScreen = expectScreenOf(person);
const site = 'https://skills.nuvikwork.test';

const configure = (namespace: string, key: string, value: unknown) =>
  person.device.control('configuration', { namespace, key, value });

it("shows the partner's canvas while the deployment has one", async () => {
  const { page } = person;
  await page.setViewportSize(wide);
  await configure('feature', 'flicko.workspace', { enabled: true });
  await configure('client-config', 'profile', { flicko: { policy: { url: `${site}/` } } });
  await person.openView('Canvas');
  const canvas = page.getByRole('textbox', { name: /^Canvas: / });
  await canvas.waitFor();
  await expectScreen('partner-canvas');
  await person.openView('Apps');
  await person.openView('Canvas');
  await canvas.waitFor();
  await configure('client-config', 'profile', {});
  await person.composer.waitFor();
  expect(await person.button('Canvas').count()).toBe(0);
});

it('shows the material library in the e-commerce edition only', async () => {
  const { page } = person;
  const materialLibrary = { policy: { origin: site } };
  await configure('client-config', 'profile', { materialLibrary });
  expect(await person.device.rpc.materials.open.mutate({ slot: 'library' })).toBe(false);
  await person.chooseEdition('E-commerce');
  await person.openView('Materials');
  await page.getByRole('textbox', { name: /^Materials: / }).waitFor();
  // The site of the local services refuses to be embedded.
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).waitFor();
});
