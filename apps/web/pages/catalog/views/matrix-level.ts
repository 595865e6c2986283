/** How dark a cell is, by its share of the points of the fullest cell. */
export function matrixLevel(points: number | undefined, most: number): 'l1' | 'l2' | 'l3' | 'l4' {
  const share = (points || 0) / Math.max(1, most);
  if (share > 0.62) return 'l4';
  if (share > 0.3) return 'l3';
  return share > 0.1 ? 'l2' : 'l1';
}
