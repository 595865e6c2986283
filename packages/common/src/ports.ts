/** Whether a program could listen at a port now. */
export async function isPortFree(port: number, host = '127.0.0.1'): Promise<boolean> {
  const { createServer } = await import('node:net'); // few programs ask, and all would start more slowly
  return new Promise((resolve) => {
    const probe = createServer().once('error', () => resolve(false));
    probe.listen(port, host, () => probe.close(() => resolve(true)));
  });
}
