import { errors, type Scalar, toGrid, toNumber, Uncalculable, type Value } from './values.ts';

const daysPerYear = 365;
const maxSteps = 100;
const maxPayments = 10_000;
const noRate = 'no rate was found that balances the payments';
const precision = 1e-10;

/** Returns what payments are worth at the first one. By default there is one a year. */
export function presentValue(rate: number, payments: number[], years?: number[]): number {
  return payments.reduce(
    (total, payment, index) => total + payment / (1 + rate) ** (years?.[index] ?? index),
    0,
  );
}

function toNumbers(value: Value | undefined): number[] {
  return toGrid(value)
    .flat()
    .map((cell) => {
      if (typeof cell === 'number') return cell;
      throw cell instanceof Error ? cell : errors.value;
    });
}

const optional = (value: Value | undefined): number | undefined =>
  value === undefined ? undefined : toNumber(toGrid(value)[0]![0] as Scalar);

/** Returns the payments with the years that have passed since the first one. */
function readDated(values: Value | undefined, dates: Value | undefined): [number[], number[]] {
  const [payments, days] = [toNumbers(values), toNumbers(dates).map(Math.trunc)];
  if (payments.length !== days.length || days.some((day) => day < days[0]!)) throw errors.num;
  return [payments, days.map((day) => (day - days[0]!) / daysPerYear)];
}

/** Finds the rate at which the payments are worth nothing, by Newton's method with shortened steps. */
function findRate(payments: number[], years: number[], guess = 0.1): number {
  if (!payments.some((payment) => payment > 0) || !payments.some((payment) => payment < 0))
    throw errors.num;
  const slopes = payments.map((payment, index) => -payment * years[index]!);
  let rate = guess;
  let value = presentValue(rate, payments, years);
  for (let count = 0; count < maxSteps; count++) {
    let step = (-value * (1 + rate)) / presentValue(rate, slopes, years);
    const isClose = Math.abs(step) < precision * (1 + Math.abs(rate));
    if (isClose) return rate + step;
    // All is lost at a rate of -100%, and a step that leads away from the goal was too long.
    while (
      rate + step <= -1 ||
      Math.abs(presentValue(rate + step, payments, years)) > Math.abs(value)
    ) {
      step /= 2;
      if (!(Math.abs(step) > precision)) throw new Uncalculable(noRate);
    }
    rate += step;
    value = presentValue(rate, payments, years);
  }
  throw new Uncalculable(noRate);
}

/** Returns the interest rate of a loan or savings plan with equal payments. */
function annuityRate(args: (number | undefined)[]): number {
  const [count = 0, payment = 0, presentAmount = 0, futureAmount = 0, isEarly = 0, guess] = args;
  if (!Number.isInteger(count) || count < 1 || count > maxPayments)
    throw new Uncalculable('RATE is calculated for up to 10,000 whole periods only');
  const payments = Array.from({ length: count + 1 }, (_, index) =>
    index === (isEarly ? count : 0) ? 0 : payment,
  );
  payments[0]! += presentAmount;
  payments[count]! += futureAmount;
  return findRate(payments, [...payments.keys()], guess);
}

function selectPayments(values: Value | undefined): number[] {
  return toGrid(values)
    .flat()
    .filter((cell) => typeof cell === 'number');
}

function modifiedRate(payments: number[], finance: number, reinvest: number): number {
  const select = (sign: number) => payments.map((payment) => Math.max(payment * sign, 0));
  const [costs, returns] = [presentValue(finance, select(-1)), presentValue(reinvest, select(1))];
  if (costs === 0 || returns === 0) throw errors.div0;
  return (returns / costs) ** (1 / (payments.length - 1)) * (1 + reinvest) - 1;
}

export const investmentFunctions: Record<string, (...args: Value[]) => Value> = {
  IRR: (values, guess) => {
    const payments = selectPayments(values);
    return findRate(payments, [...payments.keys()], optional(guess));
  },
  MIRR: (values, finance, reinvest) =>
    modifiedRate(selectPayments(values), optional(finance) ?? 0, optional(reinvest) ?? 0),
  RATE: (...args) => annuityRate(args.map(optional)),
  XNPV: (rate, values, dates) => {
    const [payments, years] = readDated(values, dates);
    return presentValue(optional(rate)!, payments, years);
  },
  XIRR: (values, dates, guess) => findRate(...readDated(values, dates), optional(guess)),
};
