export async function startDemoService() {
  return { baseUrl: "", close() {} };
}
