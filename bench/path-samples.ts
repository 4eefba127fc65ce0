/** Closed shapes of four curves, strewn over a square: the same ones in every run. */
export function curvedShapes(count: number, side: number): string[] {
  // Starts anew with each call, so equal arguments give equal shapes.
  let seed = 1;
  const random = (from: number, to: number) => {
    // The seed stays between 1 and 2147483646, so it never sticks at 0.
    seed = (seed * 16807) % 2147483647;
    return from + ((to - from) * seed) / 2147483647;
  };
  return Array.from({ length: count }, () => {
    const [x, y, radius] = [random(0, side), random(0, side), random(5, 13)];
    const points = Array.from({ length: 4 }, (_, index) => {
      // Each corner gets its own distance, from 0.7 to 1.3 times the radius, at a quarter turn
      // from the last.
      const reach = radius * random(0.7, 1.3);
      const angle = (index * Math.PI) / 2;
      return [x + reach * Math.cos(angle), y + reach * Math.sin(angle)] as const;
    });
    const bent = (value: number) => value + random(-4, 4);
    const curves = points.map(([px, py], index) => {
      // The remainder leads the fourth curve back to the first point, which closes the shape.
      const [qx, qy] = points[(index + 1) % points.length]!;
      return `C${bent(px)},${bent(py)} ${bent(qx)},${bent(qy)} ${qx},${qy}`;
    });
    // A pair in a template string is joined by a comma, which gives the "x,y" that a path needs.
    return `M${points[0]}${curves.join('')}Z`;
  });
}
