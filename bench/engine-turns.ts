// Measures how soon a further turn on an open OpenCode session reaches the model.
import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { median, report } from './figures.ts';
import { finishAnswer, withPerson } from './person.ts';

const program = path.resolve('test-programs/node_modules/opencode-linux-x64/bin/opencode');
const turnCount = 8;

if (existsSync(program)) {
  await withPerson(async (person) => {
    const { device, page } = person;
    const directory = path.join(device.home, '.opencode', 'bin');
    mkdirSync(directory, { recursive: true });
    symlinkSync(program, path.join(directory, 'opencode'));
    const { models } = await device.rpc.agent.listModels.query();

    async function measure(engine: 'dovri-cli' | 'opencode'): Promise<number> {
      await device.rpc.engines.choose.mutate({ modelKey: models[0]!.key, engine });
      await person.button('New task').click();
      const delays: number[] = [];
      for (let turn = 0; turn < turnCount; turn++) {
        const text = `Answer ${turn} of ${engine}`;
        await device.control('answers', [{ text }]);
        await person.composer.fill('Go on');
        const sentAt = Date.now();
        await page.keyboard.press('Enter');
        await page.getByText(text).first().waitFor({ timeout: 90_000 });
        await finishAnswer(person);
        const requests = await device.control('requests', { path: '/v1/messages' });
        delays.push((requests as { piecesSentAt: number[] }[]).at(-1)!.piecesSentAt[0]! - sentAt);
      }
      // The first turn starts the engine.
      return median(delays.slice(1));
    }

    const baseline = { name: 'on the built-in engine', value: await measure('dovri-cli') };
    const value = await measure('opencode');
    report({
      name: 'Enter to the model, later turn on OpenCode',
      value,
      unit: 'ms',
      baseline,
      aim: 100,
    });
  });
}
