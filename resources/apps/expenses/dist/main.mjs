import { readExpenses, removeExpense, saveExpenses } from './expenses.mjs';

/** The view calls these. */
export const commands = {
  load: readExpenses,
  save: async ({ items }) => (await saveExpenses(items)).expenses,
  remove: ({ id }) => removeExpense(id),
};

nuvikwork.data.onChange('expenses', (expenses) => nuvikwork.emit('changed', expenses));

export const provideAgent = async () => ({
  instructions: await nuvikwork.readAsset('resources/agent/instructions.md'),
  capabilities: {
    tools: [{ name: 'list_expenses' }, { name: 'save_expenses' }],
    skills: ['expenses'],
    subagents: [],
  },
});
