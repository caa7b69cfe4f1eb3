/**
 * Safety words and recovery phrases are made of these words, each standing for the byte that is
 * its place in the list. A change would break every phrase written down so far.
 */
export const WORDLIST_256: readonly string[] = Object.freeze(
  `
  acorn album almond alpine amber anchor apple apron arctic artist athlete atlas autumn avocado
  badge bakery balcony balloon bamboo banjo barrel basket beaver bicycle bishop blossom bottle
  breeze brush buffalo button cabbage cabin cactus camera candle canyon captain caramel carpet
  cement chapter cheese cherry chimney circus citizen clock cobra coconut coffee compass
  concert copper cowboy cricket crown crystal cushion daisy dancer denim dentist diamond doctor
  dolphin donkey dragon drum eagle earth eclipse elbow emerald engine escape fabric family
  farmer feather fiction fiddle finger fishing flame forest fossil fox frozen galaxy garden
  garlic gazelle ghost giant giraffe glacier glove gorilla granite grape grocery guitar harvest
  helmet hippo horizon hotel iceberg igloo indigo insect island ivory jaguar jasmine jelly
  jewel jigsaw journal jungle juniper kayak kingdom kitchen kiwi koala ladder lagoon lantern
  laptop laundry legend lemon leopard library lilac lizard lobster lotus magnet mammoth marble
  meadow mermaid meteor mirror morning mosaic muffin museum mustard mystery napkin nectar
  needle nickel nugget nylon oasis object ocean octopus office onion opera orange orbit orchid
  otter oxygen pajama palace panda paper parrot pasture pebble pelican penguin physics picnic
  pigeon pillow planet plaza pocket polish popcorn potato prairie pretzel prism project public
  pumpkin puzzle python quarter queen quilt rabbit radio rainbow rascal raven recipe reptile
  rhythm ribbon ritual royal ruby safari saffron saturn scooter sheriff silver sketch soccer
  spider spinach sponge spring squid stadium statue storm sugar sunset swan tablet temple
  tennis thunder toast tornado trumpet tulip tundra turtle unicorn valley vanilla victory
  village violin volcano voyage waffle walnut window wolf yogurt zigzag
`
    .trim()
    .split(/\s+/),
);
