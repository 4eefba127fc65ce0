# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":424,"h":400}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"keys":["x","y"],"rm":1}
# timeConfig={"vectorAccel":150,"bitmapAccel":150,"thresholdAngle":91}
G90
G0 F3000
# calder-pro HEAD
M17 S1
M207 S1
M106 S0
M205 X424 Y400

G92 X60Y35
G0 F9600
G1 F1000

# calder VECTOR HEAD
M3
# motion_start
G90
# blockConfig={"powerFactor": 0.5, "isVector": true} 
(cut.svg: power 500, speed 600)

# calder VECTOR HEAD
M3
# motion_start
G90
# blockConfig={"powerFactor": 0.2, "isVector": true} 
(score.svg: power 200, speed 3000)
# calder BITMAP HEAD
M4
# motion_start
# blockConfig={"powerFactor":0.1,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 100, speed 4800)
# END
# calder-pro TAIL
G90
G0 X60Y35
M18


