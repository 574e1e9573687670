import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

// A user puts a handbook into a knowledge base, and the agent answers a question from the right page.

const person = meetPerson();
const { device } = person;

async function writeHandbook(): Promise<string> {
  const pdf = await PDFDocument.create();
  for (const text of ['Office hours are nine to five.', 'Staff get 27 days of paid leave.']) {
    pdf.addPage().drawText(text, { x: 60, y: 700, size: 14 });
  }
  const file = path.join(device.home, 'handbook.pdf');
  writeFileSync(file, await pdf.save());
  return file;
}

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
}

it('answers a question about an uploaded PDF from the right page', async () => {
  const { page } = person;
  await person.openView('Knowledge bases');
  await person.sees(/the agent answers from them/);
  await person.button('New knowledge base').click();
  await page.getByLabel('Name').fill('Staff');
  await person.button('Create').click();
  await person.sees('No documents yet');
  await page.locator('input[type=file][accept]').setInputFiles(await writeHandbook());
  await person.sees('Files added');
  await person.button('handbook.pdf').click();
  await person.sees(/27 days/);
  await person.button('Original').click();
  await page
    .locator('iframe')
    .contentFrame()
    .getByText(/27 days/)
    .waitFor();
  await person.button('Documents').click();

  const search = { name: 'mcp__nk-builtin__kb_search', input: { query: 'days of paid leave' } };
  await device.control('answers', [{ toolCalls: [search] }, { text: 'You get 27 days.' }]);
  await page.getByLabel('Ask a question about these documents').fill('How much leave do I get?');
  await person.button('Ask').click();
  await person.sees('You get 27 days.');
  const requests = await readModelRequests();
  expect(requests).toContain('用户显式指定了知识库「Staff」');
  expect(requests).toMatch(
    /\[1\] handbook\.pdf, page 2 \(knowledge base “Staff”\)\\+nStaff get 27/,
  );
}, 120_000);

it('shows nothing of it to another identity', async () => {
  await person.workAs('Harbour Studio');
  await person.button(/^Account:.*Harbour Studio/).waitFor();
  await person.openView('Knowledge bases');
  await person.sees('No knowledge bases yet');
  await device.control('answers', [{ text: 'Hello at work' }]);
  await person.startTask('Hello');
  await person.sees('Hello at work');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as object[];
  expect(JSON.stringify(requests.at(-1))).not.toContain('kb_search');
}, 60_000);
