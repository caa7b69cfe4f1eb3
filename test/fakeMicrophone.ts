/** A microphone that hears a steady tone. It replaces the browser's own. */

const streams: MediaStream[] = [];

function tone(): MediaStream {
  const context = new AudioContext();
  const heard = context.createMediaStreamDestination();
  const oscillator = context.createOscillator();
  oscillator.connect(heard);
  oscillator.start();
  return heard.stream;
}

/** How many times it was turned on, and how many are on now. */
export const microphone = {
  uses: () => streams.length,
  isOn: () => streams.some((one) => one.getTracks().some((track) => track.readyState === "live")),
};

Object.assign(navigator.mediaDevices, {
  getUserMedia: async () => {
    const stream = tone();
    streams.push(stream);
    return stream;
  },
});
