export interface CardTones {
  paper1: string;
  paper2: string;
  paper3: string;
}

const shift = (color: string, towards: string, amount: number): string =>
  `color-mix(in srgb, ${color}, ${towards} ${amount * 100}%)`;

/** Returns the colours of three stacked sheets of paper, from back to front. They follow the theme. */
export function cardTones(theme: 'light' | 'dark'): CardTones {
  if (theme === 'dark') {
    const lighten = (amount: number): string => shift('var(--sunken, #F9F9F9)', 'white', amount);
    return { paper1: lighten(0.15), paper2: lighten(0.1), paper3: lighten(0.2) };
  }
  const darken = (amount: number): string => shift('#ffffff', 'var(--ink)', amount);
  return { paper1: darken(0.1), paper2: darken(0.05), paper3: '#ffffff' };
}
