import { readExpenses, saveExpenses, sumByCurrency, today } from './expenses.mjs';

export const tools = {
  async list_expenses({ trip, includeClaimed = false }) {
    const expenses = (await readExpenses()).filter(
      (expense) =>
        (includeClaimed || !expense.claimed) &&
        (!trip || expense.trip?.toLowerCase() === trip.toLowerCase()),
    );
    const open = expenses.filter(({ claimed }) => !claimed);
    const trips = [...new Set(open.map((expense) => expense.trip ?? ''))];
    return {
      today: today(),
      expenses,
      notClaimed: {
        total: sumByCurrency(open),
        byTrip: trips.map((name) => ({
          trip: name,
          total: sumByCurrency(open.filter((expense) => (expense.trip ?? '') === name)),
        })),
        withoutReceipt: open.filter(({ receipt }) => !receipt).length,
      },
    };
  },
  async save_expenses({ items }) {
    const { expenses, result } = await saveExpenses(items, { skipKnown: true });
    // The user may have left the conversation, or write from a phone.
    await nuvikwork.views.open({ viewId: 'list' }).catch(() => {});
    return { ...result, notClaimed: sumByCurrency(expenses.filter(({ claimed }) => !claimed)) };
  },
};
