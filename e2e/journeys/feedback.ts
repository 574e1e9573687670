import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

/** Returns the state of the local back end, whose files hold what it has received. */
const readState = (file: string): string =>
  readFileSync(path.join(device.servicesFolder, file), 'utf8');

const readLatestDelivery = async () => (await device.rpc.auth.feedbackDeliveries.query())[0];

it('shows what feedback contains before it is sent, and where it has gone', async () => {
  await person.page.setViewportSize(wide);
  await device.control('account-settings', {
    identity: 'local',
    change: { asksAfterFeedback: true },
  });
  await device.control('answers', [{ text: 'Here is the list.' }]);
  await person.startTask('Make a list');
  await person.sees('Here is the list.');

  await person.openFromAccountMenu('Send feedback');
  await person.page.getByRole('dialog', { name: 'Feedback' }).waitFor();
  await expectScreen('feedback', { isPopup: true });
  await person.button(/^Report a problem/).click();
  await person.page.getByRole('textbox').fill('The list is empty');
  await person.button('Open picture 1').waitFor();
  await expectScreen('feedback-form', { isPopup: true });

  await person.button('See what it contains').click();
  const files = person.page.getByRole('list', { name: 'Files' });
  await files
    .getByText(/main.*\.log/)
    .first()
    .waitFor();
  await expectScreen('feedback-package', { isPopup: true });
  await files.getByText('metadata.json').click();
  await person.page.locator('pre').waitFor();
  await expectScreen('feedback-file', { isPopup: true });
  await person.button('Close').last().click();

  await person.sees('This is only saved on this computer');
  await person.button('Save').click();
  await person.sees('Saved on this computer. Nobody else has received it');
  await person.button('Answer').click();
  await person.page.getByRole('radio', { name: 'Dissatisfied', exact: true }).click();
  await person.button('It is slow').click();
  await expectScreen('feedback-questionnaire', { isPopup: true });
  await person.button('Send').click();
  await person.sees('Thank you for your answer.');
  expect(JSON.parse(readState('questionnaires.json'))).toMatchObject([
    { status: 'SUBMITTED', score: 2, reasonOptionIds: ['slow'] },
  ]);

  await person.openFromAccountMenu('Send feedback');
  await person.button('Earlier feedback').click();
  await person.page.getByRole('listitem').getByText('The list is empty').waitFor();
  await expectScreen('feedback-history', { isPopup: true });
  await person.page.keyboard.press('Escape');
}, 180_000);

it('takes an opinion of an answer, and shows it again later', async () => {
  await device.control('answers', [{ text: 'Two and two is five.' }]);
  await person.startTask('What is two and two?');
  await person.sees(/^Two and two is five\.$/);
  await person.button('Bad answer').click();
  await person.page.getByRole('textbox', { name: 'What was wrong?' }).fill('It is four');
  await expectScreen('answer-opinion', { isPopup: true });
  await person.page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await person.sees('Thank you for your opinion.');
  const [opinion] = JSON.parse(readState('answer-feedback.json')) as object[];
  expect(opinion).toMatchObject({ attitude: 'dislike', comment: 'It is four', revision: 2 });

  await person.page.reload();
  const isPressed = () => person.button('Bad answer').getAttribute('aria-pressed');
  await expect.poll(isPressed).toBe('true');
  await person.button('Good answer').click();
  await expect.poll(isPressed).toBe('false');

  await device.control('answers', [{ text: ['Three and ', 'three'], pause: 100, end: 'hang' }]);
  await person.startTask('What is three and three?');
  await person.sees(/^Three and three$/);
  await person.button('Stop').click();
  await person.button('Say what went wrong').click();
  await person.page.getByRole('textbox', { name: 'What went wrong?' }).fill('It took too long');
  await person.page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await person.button('Change the comment').waitFor();
}, 120_000);

it('takes an opinion of one of two files, and a report of a failed answer', async () => {
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  const write = (name: string) => ({
    name: 'Write',
    input: { file_path: name, content: '# Report' },
  });
  await device.control('answers', [
    { toolCalls: [write('report.md'), write('sources.md')] },
    { text: 'The report is done.' },
  ]);
  await person.startTask('Write a report');
  await person.sees('The report is done.');
  const card = person.page.getByRole('list', { name: 'Files' }).getByRole('listitem').first();
  await card.hover();
  await person.button('Bad: report.md').click();
  await person.page.getByRole('textbox', { name: 'What was wrong?' }).fill('It is too short');
  await expectScreen('file-opinion', { isPopup: true });
  await person.page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await person.sees('Thank you for your opinion.');
  await person.page.reload();
  await card.hover();
  const isPressed = (name: string) => () => person.button(name).getAttribute('aria-pressed');
  await expect.poll(isPressed('Bad: report.md')).toBe('true');
  expect(await isPressed('Bad answer')()).toBe('false');

  await device.control('answers', [{ error: { status: 400, message: 'Refused' } }]);
  await person.startTask('Fail');
  await person.button('Report a problem').click();
  await person.page.getByRole('textbox', { name: /^What happened/ }).fill('It failed');
  await person.button('Open picture 1').waitFor();
  await person.button('Save').click();
  await person.sees('Nobody else has received it');
  await expect
    .poll(readLatestDelivery)
    .toMatchObject({ description: 'It failed', state: 'completed' });
}, 120_000);

it('helps somebody who cannot sign in', async () => {
  await device.rpc.auth.logout.mutate();
  await person.button('Sign in').waitFor();
  await expectScreen('sign-in-help');
  await person.button('Network settings').click();
  await person.button('Check connection').click();
  await person.page
    .getByRole('region', { name: 'Account service' })
    .getByText(/^OK/)
    .last()
    .waitFor();
  await expectScreen('sign-in-network', { isPopup: true });
  await person.button('Close').last().click();
  await person.button('Close').click();

  await person.button('Send feedback').click();
  await person.button(/^Report a problem/).click();
  await person.page.getByRole('textbox').fill('I cannot sign in');
  await person.sees('This is only saved on this computer');
  await person.button('Save').click();
  await person.sees('Saved on this computer. Nobody else has received it');
  await expect
    .poll(readLatestDelivery)
    .toMatchObject({ description: 'I cannot sign in', state: 'completed' });
}, 120_000);
