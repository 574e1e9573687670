import { createPdf, createReport } from '../e2e/sample-documents.ts';
import { TaskFiles } from '../e2e/task-files.ts';
import { report } from './figures.ts';
import { withPerson } from './person.ts';

// Measures the time from a click in the file tree to the document's text, including the viewer's first load.

await withPerson(async (person) => {
  const files = new TaskFiles(person);
  const documents = [
    { name: 'report.docx', bytes: await createReport(20, 'Summary'), text: 'Summary' },
    { name: 'terms.pdf', bytes: await createPdf({ pages: 20 }), text: 'Terms of sheet 1' },
  ];
  for (const { name, bytes, text } of documents) {
    await files.write(name, bytes);
    const item = await files.find(name);
    const start = performance.now();
    await item.click();
    // Playwright's own waiting backs off to half a second, which would be measured too.
    while (!(await files.frame.getByText(text, { exact: true }).isVisible())) {
      if (performance.now() - start > 30_000) throw new Error(`${name} was not shown`);
      await person.page.waitForTimeout(20);
    }
    const value = performance.now() - start;
    report({ name: `Show a document of 20 pages (${name})`, value, unit: 'ms', aim: 2000 });
  }
});
