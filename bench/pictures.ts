import sharp from 'sharp';
import { TaskFiles } from '../e2e/task-files.ts';
import { median, report } from './figures.ts';
import { withPerson } from './person.ts';

// Measures how long a picture from outside takes until the window shows it, beside one that the browser reads by itself.

const runs = 15;
/** A picture may take this much longer than one that nobody has checked. */
const allowedMs = 30;

const drawing = (run: number): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200"><rect width="${run}" height="90"/>` +
  `${'<circle cx="90" cy="90" r="40" fill="teal"/>'.repeat(200)}</svg>`;

await withPerson(async (person) => {
  const files = new TaskFiles(person);
  const folder = await person.button(/^Open .*folder/).getAttribute('title');
  const show = (address: string): Promise<number> =>
    person.page.evaluate(async (logical) => {
      const image = new Image();
      const start = performance.now();
      image.src = window.shell?.toPageAddress(logical) ?? logical;
      await image.decode();
      return performance.now() - start;
    }, address);
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const create = { width: 1600, height: 1200, channels: 3, background: 'white', noise } as const;
  const photo = await sharp({ create }).jpeg().toBuffer();
  const kinds = [
    // Bytes after the end change nothing but the address, so the browser has nothing left from the last run.
    ['photo', 'jpeg', (run: number) => Buffer.concat([photo, Buffer.from([run])])],
    ['drawing', 'svg+xml', (run: number) => Buffer.from(drawing(run))],
  ] as const;
  for (const [name, type, make] of kinds) {
    const times: { shown: number; own: number }[] = [];
    for (let run = 0; run < runs; run++) {
      const file = `${name}-${run}.${type === 'jpeg' ? 'jpg' : 'svg'}`;
      const content = make(run);
      await files.write(file, content);
      const shown = await show(`local-file://${folder}/${file}`);
      const own = await show(`data:image/${type};base64,${content.toString('base64')}`);
      times.push({ shown, own });
    }
    const baseline = median(times.map(({ own }) => own));
    report({
      name: `the window shows a ${name} from a task’s folder`,
      value: median(times.map(({ shown }) => shown)),
      unit: 'ms',
      aim: baseline + allowedMs,
      baseline: { name: 'the browser gets it as it is', value: baseline },
    });
  }
});
