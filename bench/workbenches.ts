import { median, report } from './figures.ts';
import { finishAnswer, withPerson } from './person.ts';

// Measures how much later the first turn of a task reaches the model if the task has a workbench package.

const taskCount = 8;
const name = 'Meeting times';

await withPerson(async (person) => {
  const { device, page } = person;
  const openWorkbenches = async (): Promise<void> => {
    await person.openView('Apps');
    await page.getByText('Task apps', { exact: true }).click();
  };
  await openWorkbenches();
  await person.button(`Install ${name}`).click();
  await person.sees(`“${name}” is installed.`);

  const measure = async (prepare: () => Promise<void>, label: string): Promise<number> => {
    await prepare();
    const text = `The answer ${label}`;
    await device.control('answers', [{ text }]);
    await person.composer.fill('Go on');
    const sentAt = Date.now();
    await page.keyboard.press('Enter');
    await page.getByText(text).first().waitFor();
    await finishAnswer(person);
    const requests = await device.control('requests', { path: '/v1/messages' });
    return (requests as { piecesSentAt: number[] }[]).at(-1)!.piecesSentAt[0]! - sentAt;
  };
  const times: Record<'plain' | 'prepared', number[]> = { plain: [], prepared: [] };
  for (let task = 0; task < taskCount; task++) {
    // They take turns, so that both see the application in the same state.
    times.plain.push(
      await measure(() => person.button('New task').first().click(), `without ${task}`),
    );
    const choose = async (): Promise<void> => {
      await openWorkbenches();
      await person.button(`Use ${name} in a new task`).click();
    };
    times.prepared.push(await measure(choose, `with ${task}`));
  }
  const without = median(times.plain);
  report({
    name: 'Enter to the model, first turn with a workbench',
    value: median(times.prepared),
    unit: 'ms',
    baseline: { name: 'without one', value: without },
    aim: without + 100,
  });
});
