import { expect, test } from 'vitest';
import { createSnippet } from './search-snippet.ts';

const filler = 'Some other words. '.repeat(100);

test.each([
  ['bill', '## Costs\n- [x] The **bill** is [here](https://a.example)', /^Costs The bill is here$/],
  ['total', '| Item | Total |\n|---|---:|\n| `a_b` | _3_ |', /^Item Total a_b 3$/],
  ['uber', `${filler}Bericht ÜBER Kosten`, /^… \w.{0,30}ÜBER Kosten$/],
  ['"heating bill"', `The heating works. ${filler}Your heating bill`, /Your heating bill$/],
  ['art', `Start here. ${filler}Modern art`, /Modern art$/],
  ['python程序', `${filler}我们用Python写程序`, /Python写程序$/],
  ['合同', `${'记'.repeat(10)}😀${'记'.repeat(29)}合同`, /^… 记+合同$/],
  [
    `${'Modern art '.repeat(40)}${'in Rome '.repeat(5000)}`,
    'Modern art '.repeat(5000),
    /^Modern art/,
  ],
  ['invoices', 'See [this](https://a.example/invoices)', /invoices/],
])('the snippet for %j is plain text that contains the match', (query, text, expected) => {
  expect(createSnippet(text, query)).toMatch(expected);
});
