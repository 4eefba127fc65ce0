/** A landscape of 12 megapixels with a clear sky, soft hills and fine grass. */
export function samplePhoto(width = 4000, height = 3000): string {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d')!;
  const paint = (colors: string[], top: number, bottom: number) => {
    const gradient = context.createLinearGradient(0, top * height, 0, bottom * height);
    colors.forEach((color, at) => {
      // Spreads the colours evenly: three land at 0, 0.5 and 1. It takes at least two, as one
      // alone would divide by zero.
      gradient.addColorStop(at / (colors.length - 1), color);
    });
    context.fillStyle = gradient;
  };
  paint(['#2b6cb0', '#90cdf4', '#fbd38d'], 0, 0.65);
  context.fillRect(0, 0, width, height);
  context.fillStyle = '#fffbea';
  context.beginPath();
  context.arc(0.72 * width, 0.3 * height, 0.06 * width, 0, 2 * Math.PI);
  context.fill();
  for (const [hill, color] of ['#7b8fa8', '#4f7358', '#2f5130'].entries()) {
    // The hills start at 0.5, 0.63 and 0.76 of the height, and each is painted over the one
    // before.
    const top = 0.5 + 0.13 * hill;
    paint([color, '#1a2e1a'], top - 0.1, 1.2);
    context.beginPath();
    context.moveTo(0, height);
    for (let x = 0; x <= width; x += width / 100) {
      // The sum stays within 1.4 either way, so a ridge strays at most 7% of the height from its
      // top.
      const wave = Math.sin((x / width) * (7 + 4 * hill) + 2 * hill) + 0.4 * Math.sin((x / width) * 31);
      context.lineTo(x, height * (top + 0.05 * wave));
    }
    context.lineTo(width, height);
    context.fill();
  }
  context.lineWidth = width / 1000;
  for (let blade = 0; blade < 6000; blade++) {
    // Multiplying and wrapping scatters the blades without random numbers, so the picture is the
    // same on every call. At the default width, blade 1 stands at x = 7919 - 4000 = 3919.
    const x = (blade * 7919) % width;
    const y = height * (0.86 + 0.14 * ((blade * 0.618) % 1));
    context.strokeStyle = blade % 3 === 0 ? '#9ae6b4' : '#276749';
    context.beginPath();
    context.moveTo(x, y);
    context.lineTo(x + (blade % 40) - 20, y - height / 40);
    context.stroke();
  }
  return canvas.toDataURL('image/jpeg', 0.9);
}
