/** The functions of Windows that the program calls, and the records that they take. */
import koffi from "koffi";

// Named types are known to all declarations below.
koffi.struct("POINT", { x: "long", y: "long" });
koffi.struct("RECT", { left: "long", top: "long", right: "long", bottom: "long" });
// GetMessageW fills this record and DispatchMessageW takes it back, so the members must keep the
// order and widths that Windows uses. POINT has to be declared first, because pt refers to it by
// name.
koffi.struct("MSG", {
  hwnd: "intptr_t",
  message: "uint32_t",
  w: "uintptr_t",
  l: "intptr_t",
  time: "uint32_t",
  pt: "POINT",
  private: "uint32_t",
});
// The caller writes the length in bytes, 4 + 4 = 8, into size before the call; Windows refuses the
// record otherwise.
koffi.struct("LASTINPUTINFO", { size: "uint32_t", time: "uint32_t" });
koffi.proto("intptr_t __stdcall WNDPROC(intptr_t hwnd, uint32_t message, uintptr_t w, intptr_t l)");
koffi.proto("bool __stdcall ENUMPROC(intptr_t hwnd, intptr_t l)");
koffi.struct("WNDCLASSW", {
  style: "uint32_t",
  proc: "WNDPROC *",
  classBytes: "int",
  windowBytes: "int",
  instance: "intptr_t",
  icon: "intptr_t",
  cursor: "intptr_t",
  brush: "intptr_t",
  menu: "intptr_t",
  name: "str16",
});
/**
 * The text members are fixed arrays inside the record, not pointers, and their lengths count the
 * closing zero: 127 characters for tip, 255 for info and 63 for title. The "String" hint lets
 * callers pass plain strings for them.
 */
const notifyIconData = koffi.struct("NOTIFYICONDATAW", {
  size: "uint32_t",
  hwnd: "intptr_t",
  id: "uint32_t",
  flags: "uint32_t",
  message: "uint32_t",
  icon: "intptr_t",
  tip: koffi.array("char16_t", 128, "String"),
  state: "uint32_t",
  mask: "uint32_t",
  info: koffi.array("char16_t", 256, "String"),
  version: "uint32_t",
  title: koffi.array("char16_t", 64, "String"),
  infoFlags: "uint32_t",
  guid: koffi.array("uint8_t", 16),
  balloon: "intptr_t",
});
koffi.struct("BITMAPINFOHEADER", {
  size: "uint32_t",
  width: "int",
  height: "int",
  planes: "uint16_t",
  bits: "uint16_t",
  compression: "uint32_t",
  imageSize: "uint32_t",
  xPerMeter: "int",
  yPerMeter: "int",
  used: "uint32_t",
  important: "uint32_t",
});

/**
 * Taken from the declared layout, because pointer-sized members and padding make the length depend
 * on the architecture. Windows reads it from size to tell which form of the record it has been
 * given.
 */
export const notifyIconDataSize = koffi.sizeof(notifyIconData);
/**
 * Registers the function for more than one call: the window class keeps the pointer, and Windows
 * uses it long after RegisterClassW has returned. A plain function passed as an argument would be
 * valid only during that call.
 */
export const windowProcedure = (
  procedure: (hwnd: number, message: number, w: number, l: number) => unknown,
) => koffi.register(procedure, "WNDPROC *");

const user = koffi.load("user32.dll");
const gdi = koffi.load("gdi32.dll");
const shell = koffi.load("shell32.dll");
const kernel = koffi.load("kernel32.dll");
const sessions = koffi.load("wtsapi32.dll");

/**
 * Waits until the thread has a message. The result is above 0 for a message, 0 once
 * PostQuitMessage has been called and -1 on failure, so a loop has to test for more than 0 rather
 * than for truth.
 */
export const getMessage = user.func(
  "int __stdcall GetMessageW(_Out_ MSG *m, intptr_t hwnd, uint32_t min, uint32_t max)",
);
export const dispatchMessage = user.func("intptr_t __stdcall DispatchMessageW(MSG *m)");
export const postQuit = user.func("void __stdcall PostQuitMessage(int code)");
export const defaultProcedure = user.func(
  "intptr_t __stdcall DefWindowProcW(intptr_t hwnd, uint32_t message, uintptr_t w, intptr_t l)",
);
export const registerClass = user.func("uint16_t __stdcall RegisterClassW(WNDCLASSW *c)");
export const createWindow = user.func(
  "intptr_t __stdcall CreateWindowExW(uint32_t ex, str16 type, str16 title, uint32_t style, int x, int y, int w, int h, intptr_t parent, intptr_t menu, intptr_t instance, intptr_t data)",
);

export const findWindow = user.func("intptr_t __stdcall FindWindowW(str16 type, str16 title)");
/**
 * The process id comes back through the parameter, for which the caller passes an array of one
 * number; the return value is the thread's id.
 */
export const processOf = user.func(
  "uint32_t __stdcall GetWindowThreadProcessId(intptr_t hwnd, _Out_ uint32_t *pid)",
);
export const enumWindows = user.func("bool __stdcall EnumWindows(ENUMPROC *each, intptr_t l)");
export const isVisible = user.func("bool __stdcall IsWindowVisible(intptr_t hwnd)");
export const textOf = user.func(
  "int __stdcall GetWindowTextW(intptr_t hwnd, _Out_ uint16_t *text, int length)",
);
export const rectangleOf = user.func("bool __stdcall GetWindowRect(intptr_t hwnd, _Out_ RECT *r)");
export const getLong = user.func("intptr_t __stdcall GetWindowLongPtrW(intptr_t hwnd, int index)");
/**
 * Replaces the whole value at the index, so a caller that wants to change single bits has to read
 * the old ones with getLong first.
 */
export const setLong = user.func(
  "intptr_t __stdcall SetWindowLongPtrW(intptr_t hwnd, int index, intptr_t value)",
);
export const setPosition = user.func(
  "bool __stdcall SetWindowPos(intptr_t hwnd, intptr_t after, int x, int y, int w, int h, uint32_t flags)",
);
export const setLayered = user.func(
  "bool __stdcall SetLayeredWindowAttributes(intptr_t hwnd, uint32_t key, uint8_t alpha, uint32_t flags)",
);
/**
 * After a success the region belongs to Windows, and the caller may neither change nor delete it.
 */
export const setRegion = user.func("int __stdcall SetWindowRgn(intptr_t hwnd, intptr_t region, bool redraw)");
export const showWindow = user.func("bool __stdcall ShowWindow(intptr_t hwnd, int how)");
export const setForeground = user.func("bool __stdcall SetForegroundWindow(intptr_t hwnd)");

export const registerHotKey = user.func(
  "bool __stdcall RegisterHotKey(intptr_t hwnd, int id, uint32_t modifiers, uint32_t key)",
);
export const unregisterHotKey = user.func("bool __stdcall UnregisterHotKey(intptr_t hwnd, int id)");
export const cursorPosition = user.func("bool __stdcall GetCursorPos(_Out_ POINT *p)");
/**
 * The signed type matters: the top bit says that the key is down, so a pressed key gives a
 * negative number.
 */
export const keyState = user.func("int16_t __stdcall GetAsyncKeyState(int key)");
export const lastInput = user.func("bool __stdcall GetLastInputInfo(_Inout_ LASTINPUTINFO *i)");
export const setExecutionState = kernel.func("uint32_t __stdcall SetThreadExecutionState(uint32_t state)");
export const tickCount = kernel.func("uint32_t __stdcall GetTickCount()");
export const hearSession = sessions.func(
  "bool __stdcall WTSRegisterSessionNotification(intptr_t hwnd, uint32_t flags)",
);

export const notifyIcon = shell.func(
  "bool __stdcall Shell_NotifyIconW(uint32_t action, NOTIFYICONDATAW *data)",
);
export const createIcon = user.func(
  "intptr_t __stdcall CreateIcon(intptr_t instance, int w, int h, uint8_t planes, uint8_t bits, uint8_t *mask, uint8_t *colours)",
);
export const createMenu = user.func("intptr_t __stdcall CreatePopupMenu()");
export const destroyMenu = user.func("bool __stdcall DestroyMenu(intptr_t menu)");
export const appendMenu = user.func(
  "bool __stdcall AppendMenuW(intptr_t menu, uint32_t flags, uintptr_t id, str16 text)",
);
export const trackMenu = user.func(
  "int __stdcall TrackPopupMenu(intptr_t menu, uint32_t flags, int x, int y, int r, intptr_t hwnd, intptr_t rect)",
);

export const createRectangle = gdi.func("intptr_t __stdcall CreateRectRgn(int l, int t, int r, int b)");
/**
 * The target must be an existing region; its former content is replaced by the result.
 */
export const combineRegions = gdi.func(
  "int __stdcall CombineRgn(intptr_t to, intptr_t a, intptr_t b, int mode)",
);
export const deleteObject = gdi.func("bool __stdcall DeleteObject(intptr_t o)");
export const metrics = user.func("int __stdcall GetSystemMetrics(int i)");
export const getDeviceContext = user.func("intptr_t __stdcall GetDC(intptr_t hwnd)");
export const releaseDeviceContext = user.func("int __stdcall ReleaseDC(intptr_t hwnd, intptr_t dc)");
export const compatibleContext = gdi.func("intptr_t __stdcall CreateCompatibleDC(intptr_t dc)");
export const compatibleBitmap = gdi.func(
  "intptr_t __stdcall CreateCompatibleBitmap(intptr_t dc, int w, int h)",
);
/**
 * Returns the object selected before, which callers put back, since GetDIBits needs a bitmap that
 * is selected into no context.
 */
export const selectObject = gdi.func("intptr_t __stdcall SelectObject(intptr_t dc, intptr_t o)");
export const deleteContext = gdi.func("bool __stdcall DeleteDC(intptr_t dc)");
export const copyPixels = gdi.func(
  "bool __stdcall BitBlt(intptr_t to, int x, int y, int w, int h, intptr_t from, int fx, int fy, uint32_t op)",
);
export const printWindow = user.func(
  "bool __stdcall PrintWindow(intptr_t hwnd, intptr_t dc, uint32_t flags)",
);
export const readPixels = gdi.func(
  "int __stdcall GetDIBits(intptr_t dc, intptr_t bitmap, uint32_t start, uint32_t lines, _Out_ uint8_t *bits, _Inout_ BITMAPINFOHEADER *info, uint32_t usage)",
);
