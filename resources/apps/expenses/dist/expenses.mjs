const fields = ['what', 'date', 'amount', 'currency', 'category', 'trip', 'receipt', 'claimed'];

export const readExpenses = async () => (await nuvikwork.data.read('expenses')) ?? [];

/**
 * Adds expenses and changes those whose id is known. With `skipKnown`, an expense that is already in the list stays as
 * it is, because the agent may read the same receipts twice.
 */
export async function saveExpenses(changes, { skipKnown = false } = {}) {
  let result;
  const expenses = await nuvikwork.data.update('expenses', (known = []) => {
    result = { added: 0, changed: 0, alreadyListed: [], unknownIds: [], incomplete: [] };
    const next = known.map((expense) => ({ ...expense }));
    for (const change of changes) {
      const values = Object.fromEntries(
        fields.filter((field) => field in change).map((field) => [field, change[field]]),
      );
      const existing = next.find(({ id }) => id === change.id);
      if (existing) {
        Object.assign(existing, values);
        result.changed += 1;
      } else if (skipKnown && change.id) {
        result.unknownIds.push(change.id);
      } else if (!isComplete(change)) {
        result.incomplete.push(change.what ?? '');
      } else if (skipKnown && known.some((expense) => isSame(expense, change))) {
        result.alreadyListed.push(change.what);
      } else {
        const defaults = { category: 'other', claimed: false };
        next.push({ id: change.id ?? crypto.randomUUID(), ...defaults, ...values });
        result.added += 1;
      }
    }
    return next;
  });
  return { expenses, result };
}

export function removeExpense(removed) {
  return nuvikwork.data.update('expenses', (known = []) =>
    known.filter(({ id }) => id !== removed),
  );
}

/** Returns the sums by currency. Amounts are added in thousandths, because fractions would not be exact. */
export function sumByCurrency(expenses) {
  const sums = {};
  for (const { amount, currency } of expenses) {
    sums[currency] = (sums[currency] ?? 0) + Math.round(amount * 1000);
  }
  return Object.fromEntries(Object.entries(sums).map(([currency, sum]) => [currency, sum / 1000]));
}

export const today = () => new Date().toLocaleDateString('sv');

const isComplete = ({ what, date, amount, currency }) =>
  Boolean(what && date && Number.isFinite(amount) && currency);

const isSame = (known, { date, amount, currency, what, receipt }) =>
  known.date === date &&
  known.amount === amount &&
  known.currency === currency &&
  (receipt && known.receipt
    ? known.receipt === receipt
    : known.what.toLowerCase() === what.toLowerCase());
