import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// A user whose company has a PowerPoint template, and who starts from what the application suggests.

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

async function chooseAction(template: string, action: string): Promise<void> {
  await person.button(`Actions for “${template}”`).click();
  await person.page.getByRole('menuitem', { name: action, exact: true }).click();
}

it('fills the form of a scheduled task from a template', async () => {
  await person.page.setViewportSize(wide);
  await person.button('Scheduled tasks').click();
  await person.button('New scheduled task').click();
  await person.button('Weekly report').click();
  await expectScreen('schedule-templates');
  const field = (name: string) => person.page.getByRole('dialog').getByLabel(name, { exact: true });
  await field('Instructions').fill('My own words');
  await person.button('Sales figures').click();
  await person.button('Replace').click();
  await expect.poll(() => field('Instructions').inputValue()).toContain('Read the sales sheets');
  mkdirSync(path.join(device.home, 'Documents/Sales'), { recursive: true });
  await field('Folder').click();
  await person.page.getByRole('option', { name: 'Choose a folder' }).click();
  await person.page.getByRole('option', { name: 'Sales' }).click();
  await person.button('Choose').click();
  await person.button('Save').click();
  await person.sees(/Every Monday at 8:00/);
});

it('adds a company’s template, and shows those that are ready to use', async () => {
  const shipped = path.resolve('resources/builtin-templates/training/template.pptx');
  copyFileSync(shipped, path.join(device.home, 'Documents/Acme design.pptx'));
  await person.openSettings('Slides templates');
  await person.button('Look at “Quarterly review”').click();
  await person.page.getByRole('dialog').locator('iframe').nth(2).waitFor();
  await expectScreen('slides-template');
  await person.button('Close').click();

  await person.button('Add a template').click();
  const picker = person.page.getByRole('dialog', { name: 'Choose a PowerPoint template' });
  await picker.getByRole('option', { name: 'Acme design.pptx' }).dblclick();
  await person.button('Look at “Acme design”').waitFor();
  await chooseAction('Acme design', 'Rename');
  await person.page.getByRole('dialog').getByLabel('Name').fill('Our template');
  await person.button('Rename').click();
  await person.button('Look at “Our template”').waitFor();
  expect(await person.button('Look at “Acme design”').count()).toBe(0);
  await expectScreen('slides-templates');
});

it('has the agent make a presentation in the company’s design', async () => {
  await chooseAction('Our template', 'Use in a new task');
  await person.sees('Our template.pptx');
  await expectScreen('slides-template-attached');
  const templates = (await device.rpc.slidesTemplates.list.query()) as {
    id: string;
    attachment: { path: string };
  }[];
  const template = templates.find(({ id }) => id === 'Our template')!.attachment.path;
  const script = path.resolve('dist/skills/pptx/scripts/pptx.mjs');
  const chart =
    '```chart\n{"type":"column","categories":["Q1","Q2"],"series":[{"name":"Sales","values":[4,5]}]}\n```';
  const operations = [
    { op: 'addSlide', layout: 'Title Only', after: 1, texts: ['Sales grew'] },
    { op: 'add', slide: 'new', markdown: chart },
    ...[2, 3, 4, 5, 6, 7, 8, 9].map((slide) => ({ op: 'deleteSlide', slide })),
  ];
  const run = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] });
  await device.control('answers', [
    run(`node ${script} read ${JSON.stringify(template)} --slides 1`),
    run(
      `node ${script} edit ${JSON.stringify(template)} --to sales.pptx <<'END'\n${JSON.stringify(operations)}\nEND`,
    ),
    run(`node ${script} read sales.pptx`),
    { text: ['The presentation is ready.'] },
  ]);
  await person.say('Use our template for two slides about sales');
  await person.approveUntil('The presentation is ready.');
  const requests = JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
  expect(requests).toContain('The user has chosen the slides template');
  expect(requests).toContain('Sales grew');

  const cards = person.page.getByRole('list', { name: 'Files', exact: true }).last();
  await cards.getByRole('button').first().click();
  await person.button('New tab').click();
  await person.page.getByRole('menuitem', { name: 'Slides template' }).click();
  await person.page.getByRole('tabpanel').getByRole('img', { name: 'Our template' }).waitFor();
});

it('adds a template from the message box, and saves one that the agent has prepared', async () => {
  await person.button('New task').first().click();
  const item = (name: string) => person.page.getByRole('menuitem', { name, exact: true });
  await person.button('Attach files and more').click();
  await item('Skills').waitFor();
  await item('Slides templates').click();
  await item('Add a template').click();
  const picker = person.page.getByRole('dialog', { name: 'Choose a PowerPoint template' });
  await picker.getByRole('option', { name: 'Acme design.pptx' }).dblclick();
  await person.sees('Acme design.pptx');

  const input = {
    key: 'nuvikwork.slides_templates',
    action: 'add',
    params: { name: 'Blue', description: 'Calm and blue', file: 'blue.pptx' },
  };
  const shipped = path.resolve('resources/builtin-templates/quarterly-review/template.pptx');
  await device.control('answers', [
    { toolCalls: [{ name: 'Bash', input: { command: `cp ${shipped} blue.pptx` } }] },
    { toolCalls: [{ name: 'mcp__nk-builtin__nk__action', input }] },
    { text: ['Look at the new template.'] },
  ]);
  await person.say('Make a calmer template');
  await person.approveUntil('Look at the new template.');
  await person.openSettings('Slides templates');
  await person.sees('Calm and blue');
  await expectScreen('slides-template-draft');
  await person.button('Save the template').click();
  await person.button('Look at “Blue”').waitFor();
  expect(await person.button('Save the template').count()).toBe(0);
});

it('suggests work by subject once a real model is there', async () => {
  const file = path.join(device.home, '.zevudazevud/.env');
  writeFileSync(file, 'NUVIKWORK_MODEL_URL=http://127.0.0.1:9\nNUVIKWORK_MODEL_NAME=plum-7\n');
  await person.button('New task').first().click();
  await person.page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await person.button('Figures').click();
  await person.button('Plan a budget').waitFor();
  await expectScreen('home-subjects');
  await person.button('Plan a budget').click();
  expect(await person.composer.inputValue()).toMatch(/^Build a budget in Excel/);
});

it('shows what the organisation announces and features, until the user closes it', async () => {
  const set = (namespace: string, key: string, value: unknown) =>
    device.control('configuration', { namespace, key, value });
  const content = (title: string) => ({
    en: {
      title,
      text: 'It takes two minutes.',
      action: { label: 'Try it', prompt: 'Show me how' },
    },
  });
  await set('featured-items', 'expert-kits', [
    {
      id: 'card',
      externalRef: 'project-planner',
      name: 'Plan projects',
      description: 'Step by step',
    },
  ]);
  await set('operation', 'component:HomepageFeaturedItems', { basePath: '/featured' });
  await set('operation', 'component:FeatureTipCard', {
    placements: {
      startup: { id: 'one', content: content('Plans') },
      home: { id: 'two', content: content('Your own templates') },
    },
  });
  await set('operation', 'component:SidebarSurveyBanner', {
    id: 'survey',
    enabled: true,
    content: content('Tell us what you think'),
  });
  const announcement = person.page.getByRole('dialog', { name: 'Plans' });
  await announcement.waitFor();
  await expectScreen('announcement');
  await announcement.getByRole('button', { name: 'Later' }).click();
  await person.button('New task').first().click();
  await person.sees('Your own templates');
  await person.sees('Tell us what you think');
  await person.button('From the market').click();
  await person.button(/^Plan projects/).waitFor();
  await expectScreen('home-announcements');
  await person.button('Hide “Your own templates”').click();
  await expect.poll(() => person.page.getByText('Your own templates').count()).toBe(0);
  await person.button(/^Plan projects/).click();
  await person.page.getByRole('heading', { name: /project planner/i }).waitFor();
});

it('has other suggestions and templates in the e-commerce edition', async () => {
  await person.chooseEdition('E-commerce');
  await person.button('New task').first().click();
  await person.sees('What e-commerce work would you like to move forward today?');
  await person.button('Listings').click();
  await person.button('Improve a listing').waitFor();
  await person.openView('Scheduled tasks');
  await person.button('New scheduled task').click();
  await person.button('Stock check').click();
  await person.sees('Choose which one.');
  expect(await person.button('Weekly report').count()).toBe(0);
});
