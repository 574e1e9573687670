import { expect, it } from 'vitest';
import { readScriptCall } from './script-call.ts';

const skills = '/home/ann/Jörg Müller/skills';
const script = `${skills}/docx/scripts/docx.mjs`;
/** Runs in place of the skill's copy once the user has approved a document. */
const ownScript = '/opt/application/skills/docx/scripts/docx.mjs';
const read = (command: string) => readScriptCall(command, skills);

it.each([
  [
    `node "${script}" read Offer.docx 2>&1`,
    { args: [script, 'read', 'Offer.docx'], input: '', environment: {} },
  ],
  [
    `ONLY='a b' '${process.execPath}' '${ownScript}' create 'Our offer.docx' <<'END'\n# $5 \\ \`x\`\nEND`,
    {
      args: [ownScript, 'create', 'Our offer.docx'],
      input: '# $5 \\ `x`\n',
      environment: { ONLY: 'a b' },
    },
  ],
  [
    `node "${script}" calculate Prices.xlsx <<< '=SUM(A1:A9)'`,
    { args: [script, 'calculate', 'Prices.xlsx'], input: '=SUM(A1:A9)\n', environment: {} },
  ],
  [
    `node "${script}" create Offer.docx <<END\n"a\\nb"\nEND`,
    { args: [script, 'create', 'Offer.docx'], input: '"a\\nb"\n', environment: {} },
  ],
])('reads a call of a script that needs no shell: %s', (command, expected) => {
  expect(read(command)).toEqual(expected);
});

it.each([
  `cd x && node "${script}" read Offer.docx`,
  `node "${script}" read Offer.docx | head`,
  `node "${script}" read *.docx`,
  `node "${script}" read "$FILE"`,
  `node "${script}" read Offer.docx > text.md`,
  `node "${script}" read Offer.docx &`,
  `node "${script}" create Offer.docx < text.md`,
  `node "${script}" create Offer.docx <<END\nuser $USER\nEND`,
  `node "${script}" create Offer.docx <<END\na\\\\b\nEND`,
  `node "${skills}/../own.mjs"`,
  `python3 "${script}"`,
  'node own.mjs',
])('leaves to the shell what only the shell can do: %s', (command) => {
  expect(read(command)).toBeUndefined();
});
