/** Nobody follows where it leads. */
export const router = { push() {}, replace() {}, back() {}, dismissTo() {} };

export const useSegments = () => [];
