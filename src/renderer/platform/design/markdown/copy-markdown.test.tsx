import { expect, it } from 'vitest';
import { toCopiedText } from './copy-markdown.tsx';

const letter = `# Offer

**Dear Ann**, the price is $5 ([terms](https://a.example/t)).

1. First
   - *Inner*
2. Second

- [x] Done

| Item | Cost |
|---|---|
| Plums | $3 |

\`\`\`
a  b
\`\`\`

Kind regards
Plum Trading ![logo](https://spy.example/x.png)`;

it('copies an answer as formatted text, and as readable text for plain fields', () => {
  const { text, html } = toCopiedText(letter);
  expect(text).toBe(`Offer

Dear Ann, the price is $5 (terms (https://a.example/t)).

1. First
   • Inner
2. Second

• ☑ Done

Item\tCost
Plums\t$3

a  b

Kind regards
Plum Trading logo`);
  expect(html).toContain('<strong>Dear Ann</strong>');
  expect(html).toMatch(/<td style="border:[^"]+">Plums<\/td>/);
  expect(html).toMatch(/Kind regards<br>\s*Plum Trading logo<\/p>/);
  expect(html).not.toContain('spy.example');
});
